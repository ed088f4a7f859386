import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { findUserFolder } from '@kivostrell/node-kit/user-folders';

/** Forms in which documents reach people. A search cannot look into them. */
export const documents = /\.(pdf|rtf|epub|do[ct][xm]?|xl[st][xmb]?|p[po][st][xm]?|o[dt][tsp])$/i;

/** Whether others may have written a file of the user's: it has come from them, or is a document. */
export const isFromOthers = (path: string): boolean => documents.test(path) || isReceived(path);

/** It was downloaded, or is a mail. */
export const isReceived = (path: string): boolean =>
  isWithin(findUserFolder('downloads'), path) || holdsMail(startOf(path));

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
