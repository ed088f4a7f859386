import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { findUserFolder } from '@kivostrell/node-kit/user-folders';

/**
 * Whether others have probably written a file of the user's: it was downloaded, or has a form in which documents
 * reach people. Their own work has others.
 */
export const isFromOthers = (path: string): boolean =>
  isWithin(findUserFolder('downloads'), path) || /\.pdf$/i.test(path) || holdsMail(startOf(path));

/** By the two headers that each mail has: mail programs name their files in many ways, or without an ending. */
export const holdsMail = (text: string): boolean =>
  text.split(/\n\s*\n/).some((part) => /^From:/im.test(part) && /^Date:/im.test(part));

function startOf(path: string): string {
  if (!statSync(path, { throwIfNoEntry: false })?.isFile()) return '';
  const bytes = Buffer.alloc(16_384);
  try {
    const file = openSync(path, 'r');
    try {
      return bytes.toString('latin1', 0, readSync(file, bytes));
    } finally {
      closeSync(file);
    }
  } catch {
    // Whoever reads it gets the error.
    return '';
  }
}
