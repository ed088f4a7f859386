// Attached files stay for as long as a stored conversation names them. The shell's messages name the
// upload itself; those that the main chat's agent reads name the copy in its folder.
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { findInLogs } from '@kivostrell/kivoagent/sessions/find-in-logs';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { attachmentRecordEnd } from '../../../contracts/package/attachments.ts';
import { getShellStorage } from '../../core/shell-storage.ts';
import { getKivoAgentSessionDir, getRunDir } from '../engine-folders.ts';
import { getUploadsDir } from './uploads.ts';

/** For a file whose message is still being written. */
const graceMs = 24 * 60 * 60_000;

/** Once per start. The copies are left to `withoutOrphans`. */
export async function removeUnnamedUploads(): Promise<void> {
  const folder = getUploadsDir();
  const old: string[] = [];
  for (const name of await listUploads(folder)) {
    // The file itself has the date of the user's original. One without a record is still arriving.
    const record = await stat(join(folder, name + attachmentRecordEnd)).catch(() => undefined);
    if (record && Date.now() - record.mtimeMs > graceMs) old.push(name);
  }
  if (old.length === 0) return;
  const storage = getShellStorage();
  await storage.whenComplete;
  const inShell = storage.listTextsWith('uploads').join('\n');
  const unnamed = old.filter((name) => !inShell.includes(name));
  // Only for the uploads that could not be copied.
  const inLogs = unnamed.length > 0 ? await listPathsInLogs('kivoagent[/\\\\]+') : '';
  await remove(
    [folder],
    unnamed.filter((name) => !inLogs.includes(name)),
  );
}

/** Deletes a conversation, and the attached files that no other one names. */
export async function withoutOrphans(deleteConversation: () => Promise<void>): Promise<void> {
  // Of many attached files, only the first are copied.
  const stored = await Promise.all([copiesDir(), getUploadsDir()].map(listUploads));
  const names = [...new Set(stored.flat())];
  const before = names.length > 0 ? await listPathsInLogs() : '';
  await deleteConversation();
  const named = names.filter((name) => before.includes(name));
  const after = named.length > 0 ? await listPathsInLogs() : '';
  await remove(
    [copiesDir(), getUploadsDir()],
    named.filter((name) => !after.includes(name)),
  );
}

const copiesDir = () => join(getRunDir(MAIN_CHAT_APP_ID), 'uploads');

/** In JSON, the separators of Windows are doubled. */
async function listPathsInLogs(prefix = ''): Promise<string> {
  const pattern = new RegExp(`${prefix}uploads[/\\\\]+[\\w.-]+`, 'g');
  return [...(await findInLogs(getKivoAgentSessionDir(), pattern))].join('\n');
}

const listUploads = async (folder: string): Promise<string[]> =>
  (await readdir(folder).catch(() => [])).filter((name) => !name.endsWith(attachmentRecordEnd));

async function remove(folders: readonly string[], names: readonly string[]): Promise<void> {
  for (const folder of folders) {
    for (const name of names.flatMap((one) => [one, one + attachmentRecordEnd])) {
      // Another program may hold it open. The next start tries again.
      await rm(join(folder, name), { force: true }).catch(() => {});
    }
  }
}
