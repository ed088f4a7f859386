// Changes several files of an app's copy atomically. A journal in the copy records how to roll the
// batch back, even after a crash. The batch is committed once `.app-rev` holds its revision.
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { atomicWrite, renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';
import { fsyncDir } from '../app-home/atomic-mv.ts';
import { readTextIfThere } from '../core/read-text.ts';
import { ioError } from './failure.ts';
import { removeEmptyFolders } from './leftovers.ts';
import { kindOf } from './targets.ts';

interface Batch {
  copyDir: string;
  /** The revision that the batch creates. */
  appRev: number;
  /** Paths are relative to the copy, unique, and never name a folder. */
  writes: readonly { path: string; content: string }[];
  /** Files that exist. */
  deletes: readonly string[];
}

interface Journal {
  appRev: number;
  /** Makes the names of this batch's temporary files and backups unique. */
  nonce: string;
  /** Files that existed before; kept as backups until the batch is committed. */
  replaced: string[];
  made: string[];
  /** The topmost of the folders that the batch creates. */
  madeFolders: string[];
}

const journalName = '.pre-v2patch-journal.json';

/** `commit` records the revision once all files are in place. A failure undoes everything. */
export async function applyBatch(batch: Batch, commit: () => Promise<void>): Promise<void> {
  const { copyDir, writes } = batch;
  const at = (path: string) => join(copyDir, path);
  const journal = await planJournal(batch);
  const { nonce, replaced } = journal;
  let phase = 'stage failed';
  try {
    await atomicWrite(at(journalName), JSON.stringify(journal));
    await fsyncDir(copyDir);
    for (const { path, content } of writes) {
      await mkdir(dirname(at(path)), { recursive: true });
      await atomicWrite(at(stagedName(path, nonce)), content);
    }
    phase = 'commit failed, rolled back';
    for (const path of replaced) await renameWithRetry(at(path), at(backupName(path, nonce)));
    for (const { path } of writes) await renameWithRetry(at(stagedName(path, nonce)), at(path));
    await commit();
  } catch (error) {
    await undo(copyDir, journal);
    throw ioError(`writeMultiple ${phase}: ${messageOf(error)}`);
  }
  await finish(copyDir, journal);
}

/** Completes or rolls back a batch left behind by a crash or by a failed rollback. */
export async function settleBatch(
  copyDir: string,
  readStoredRev: () => Promise<number | null>,
): Promise<void> {
  const journal = await readJournal(join(copyDir, journalName));
  if (!journal) return;
  if (((await readStoredRev()) ?? 0) >= journal.appRev) {
    await finish(copyDir, journal);
    return;
  }
  console.warn(`[file-broker] undoing an interrupted batch in ${copyDir}`);
  if (!(await undo(copyDir, journal))) {
    throw ioError(`Cannot undo an interrupted batch in ${copyDir}`);
  }
}

/** Attempts every step even if some fail; after a failure the journal is kept for a retry. */
async function undo(
  copyDir: string,
  { nonce, replaced, made, madeFolders }: Journal,
): Promise<boolean> {
  const at = (path: string) => join(copyDir, path);
  const steps = [
    ...replaced.map((path) => () => renameIfExists(at(backupName(path, nonce)), at(path))),
    ...made.map((path) => () => removeFile(at(path))),
    ...[...replaced, ...made].map((path) => () => removeFile(at(stagedName(path, nonce)))),
  ];
  let isDone = true;
  for (const step of steps) {
    await step().catch((error) => {
      isDone = false;
      console.warn('[file-broker] undoing a batch:', messageOf(error));
    });
  }
  for (const path of madeFolders) await removeEmptyFolders(at(path));
  if (isDone) await rm(at(journalName), { force: true }).catch(() => {});
  return isDone;
}

/** Removes the backups and the journal. On failure this is retried at the next change. */
async function finish(copyDir: string, { nonce, replaced }: Journal): Promise<void> {
  try {
    for (const path of replaced) {
      await rm(join(copyDir, backupName(path, nonce)), { force: true });
    }
    await rm(join(copyDir, journalName), { force: true });
  } catch (error) {
    console.warn('[file-broker] cleaning up after a batch:', messageOf(error));
  }
}

async function planJournal({ copyDir, appRev, writes, deletes }: Batch): Promise<Journal> {
  const journal: Journal = {
    appRev,
    nonce: `${process.pid}-${Date.now()}-${Math.floor(Math.random() * 1_000_000)}`,
    replaced: [...deletes],
    made: [],
    madeFolders: [],
  };
  for (const { path } of writes) {
    if ((await kindOf(join(copyDir, path))) === 'file') journal.replaced.push(path);
    else journal.made.push(path);
    let missing: string | undefined;
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) {
      if ((await kindOf(join(copyDir, folder))) !== 'none') break;
      missing = folder;
    }
    if (missing) journal.madeFolders.push(missing);
  }
  return journal;
}

async function readJournal(path: string): Promise<Journal | undefined> {
  const text = await readTextIfThere(path);
  if (text === undefined) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    console.warn(`[file-broker] broken journal, old files may lie beside the new ones: ${path}`);
    await rm(path);
    return undefined;
  }
}

function stagedName(path: string, nonce: string): string {
  return `${path}.tmp-v2patch-${nonce}`;
}

/** Starts with a dot, so that exports and snapshots skip it if it is ever left behind. */
function backupName(path: string, nonce: string): string {
  return join(dirname(path), `.pre-v2patch-${nonce}-${basename(path)}`);
}

async function renameIfExists(from: string, to: string): Promise<void> {
  try {
    await renameWithRetry(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

/** If the path is a folder, or a parent is a file, the batch never wrote it: nothing to remove. */
async function removeFile(path: string): Promise<void> {
  if ((await kindOf(path)) === 'file') await rm(path);
}
