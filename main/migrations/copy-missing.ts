import { type Dirent, existsSync } from 'node:fs';
import {
  constants,
  copyFile,
  lstat,
  mkdir,
  open,
  readdir,
  rename,
  rm,
  stat,
} from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { mapConcurrently } from '../../contracts/map-concurrently.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppsRoot } from '../app-home/app-paths.ts';
import { copyLink, kindOf } from '../app-home/copy-folder.ts';
import { isFlatAppEntry } from '../app-home/flat-layout.ts';
import { isDiskFull } from '../core/disk-full.ts';

export interface CopyRules {
  skips(entry: Dirent): boolean;
  /** Collects the entries that could not be copied. */
  errors: string[];
}

const databaseSidecar = /-(?:wal|shm|journal)$/;

/**
 * Copies what the target lacks and returns the number of files. A new file or folder appears
 * complete or not at all, so an interrupted copy can simply be repeated. Throws on a full disk.
 */
export async function copyMissing(source: string, target: string, rules: CopyRules) {
  if (existsSync(target)) return fillFolder(source, target, rules);
  return createAtomically(target, async (folder) => {
    // Folders that hold secrets must stay private.
    await mkdir(folder, { recursive: true, mode: (await stat(source)).mode | 0o700 });
    return fillFolder(source, folder, rules);
  });
}

/** Builds a file or folder under a temporary name, then renames it into place. */
export async function createAtomically<T>(
  path: string,
  build: (temporaryPath: string) => Promise<T>,
) {
  const temporaryPath = join(dirname(path), `.${basename(path)}.migrating`);
  const clear = () => rm(temporaryPath, { recursive: true, force: true });
  await clear();
  try {
    const result = await build(temporaryPath);
    await rename(temporaryPath, path);
    return result;
  } catch (error) {
    await clear().catch(() => {});
    throw error;
  }
}

async function fillFolder(source: string, target: string, rules: CopyRules): Promise<number> {
  const listed = await readdir(source, { withFileTypes: true });
  const entries = listed.filter(
    (entry) => kindOf(entry) !== 'other' && !rules.skips(entry) && !isSuperseded(entry, target),
  );
  const files = entries.filter((entry) => !entry.isDirectory());
  const isSidecar = ({ name }: Dirent) =>
    databaseSidecar.test(name) && files.some((file) => file.name === databaseOf(name));

  let count = 0;
  const copy = async (entry: Dirent) => {
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    try {
      const copied = await (entry.isDirectory()
        ? copyMissing(from, to, rules)
        : copyMissingFile(entry, from, to));
      count += copied;
    } catch (error) {
      if (isDiskFull(error)) throw error;
      rules.errors.push(`copy ${from}: ${messageOf(error)}`);
    }
  };
  // A write-ahead log would corrupt any database but its own, so it goes first, or not at all.
  for (const entry of files.filter(isSidecar)) {
    if (!existsSync(join(target, databaseOf(entry.name)))) await copy(entry);
  }
  await mapConcurrently(
    files.filter((entry) => !isSidecar(entry)),
    copy,
  );
  for (const entry of entries) if (entry.isDirectory()) await copy(entry);
  return count;
}

/** A flat app's page at the root of a split container would replace the main copy at the next install. */
function isSuperseded({ name }: Dirent, target: string): boolean {
  if (!isFlatAppEntry(name) || dirname(target) !== getAppsRoot()) return false;
  return ['main', 'branch'].some((copy) => existsSync(join(target, copy, 'index.html')));
}

const databaseOf = (sidecarName: string) => sidecarName.replace(databaseSidecar, '');

async function copyMissingFile(entry: Dirent, from: string, to: string): Promise<number> {
  if (existsSync(to) || (await lstat(to).catch(() => undefined))) return 0;
  if (entry.isSymbolicLink()) await copyLink(from, to);
  else await createAtomically(to, (path) => copyDurably(from, path));
  return 1;
}

async function copyDurably(from: string, to: string): Promise<void> {
  await copyFile(from, to, constants.COPYFILE_FICLONE);
  // Windows cannot flush a read-only handle, and the file may be read-only.
  if (process.platform === 'win32') return;
  const file = await open(to, 'r');
  await file.sync().finally(() => file.close());
}
