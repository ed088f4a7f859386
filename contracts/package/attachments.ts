// Node only.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { listAppFiles } from './read-app-folder.ts';

/** What stands beside a copy of a file that the user attached to a message. */
export const attachmentRecordEnd = '.upload.json';
/** Conversations name attachments too, but only pages and their data make them part of the app. */
const pageFiles = /\.(html?|css|svg|[cm]?[jt]sx?|json|webmanifest)$/i;
const conversations = /^(session|devlog|dna|setup-state)\.json$/;

/**
 * Whether this is a file that the user only showed to an agent. Agents may also build an attachment
 * into the app, such as a photo: then a page names it.
 */
export function isMereAttachment(folder: string, path: string): boolean {
  if (path.startsWith('uploads/') && path.endsWith(attachmentRecordEnd)) return true;
  const name = /^uploads\/([^/]+)$/.exec(path)?.[1];
  if (!name || !existsSync(join(folder, path + attachmentRecordEnd))) return false;
  return !listAppFiles(folder).some(
    (file) =>
      pageFiles.test(file) &&
      !file.startsWith('uploads/') &&
      !conversations.test(file) &&
      readFileSync(join(folder, file)).includes(name),
  );
}

/** What a package of the app holds. */
export const listPackagedFiles = (folder: string): string[] =>
  listAppFiles(folder).filter((path) => !isMereAttachment(folder, path));
