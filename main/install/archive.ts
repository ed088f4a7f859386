// Keeps every copy that an install replaced, in `app-archives/<app>/<version>`. Files that several
// copies of an app have in common share their content by hard links, so only copy them out of there.
import { createHash } from 'node:crypto';
import { link, mkdir, open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { ReplacedVersion } from '../../contracts/cli-bridge/messages.ts';
import { mapConcurrently } from '../../contracts/map-concurrently.ts';
import { getAppsRoot, sanitizeAppId } from '../app-home/app-paths.ts';
import { atomicClone } from '../app-home/atomic-mv.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { attempt } from './failure.ts';
import { listNames, listTree, removeTree } from './file-tree.ts';
import { readAnyManifest, textOr } from './package-record.ts';
import { cloneForArchivePrefix, getSwapsRoot, uniqueSuffix } from './work-folders.ts';

/** Further ones of the same version. An agent's deliveries rarely raise it, and would fill the disk. */
const MAX_COPIES_OF_VERSION = 20;
/** What the further copies of all versions may take together. */
const MAX_BYTES_OF_COPIES = 500 * 1024 * 1024;

interface ArchivedFile {
  path: string;
  size: number;
  hash: string;
}

/** By app: the archiving that goes on after an install has answered. */
const archivings = new Map<string, Promise<unknown>>();

/** Await it before anything else turns to the app's replaced copies. */
export const whenArchived = async (appId: string): Promise<void> =>
  void (await archivings.get(sanitizeAppId(appId)));

/** After a failure the replaced copies stay where they are, and the next start tries again. */
export function archiveInBackground(appId: string, archive: () => Promise<void>): void {
  const key = sanitizeAppId(appId);
  const archiving = whenArchived(key)
    .then(() => attempt('archiving the old version', archive))
    .finally(() => archivings.get(key) === archiving && archivings.delete(key));
  archivings.set(key, archiving);
}

/** Leaves the copy where it is if it is empty or the archive has the same files already. */
export async function archiveOldVersion(copyDir: string, appId: string): Promise<void> {
  if ((await listNames(copyDir)).length === 0) return;
  const archiveDir = archiveDirOf(appId);
  const archived = new Map<string, ArchivedFile[]>();
  for (const name of await listNames(archiveDir)) {
    archived.set(name, await readFileList(join(archiveDir, name)));
  }
  const files = await writeFileList(copyDir);
  const content = JSON.stringify(files);
  if (archived.values().some((known) => JSON.stringify(known) === content)) return;
  await linkKnownFiles(copyDir, files, archiveDir, archived);

  const version = toFolderName(textOr(readAnyManifest(copyDir)?.version, ''));
  const isFree = version !== '' && !archived.has(version);
  // The newest copy has the latest time also after the computer's clock was set back.
  const time = Math.max(Date.now(), ...archived.keys().map((name) => parseName(name).time + 1));
  const name = isFree ? version : `${version || 'unknown'}-${time}-${basename(copyDir)}`;
  await mkdir(archiveDir, { recursive: true });
  await retryableMv(copyDir, join(archiveDir, name));
  for (const oldest of findSurplus(archived.set(name, files))) {
    await attempt('removing an old archive', () => removeTree(join(archiveDir, oldest)));
  }
}

/** Archives a copy that stays where it is and is about to be overwritten. */
export async function archiveBeforeOverwrite(copyDir: string, appId: string): Promise<void> {
  await whenArchived(appId);
  if ((await listNames(copyDir)).length === 0) return;
  const clone = join(getSwapsRoot(), cloneForArchivePrefix + uniqueSuffix(), 'branch');
  try {
    await mkdir(dirname(clone), { recursive: true });
    await atomicClone(copyDir, clone);
    await archiveOldVersion(clone, appId);
  } finally {
    await removeTree(dirname(clone));
  }
}

/** The archived copies, the oldest first. */
export async function listArchived(appId: string): Promise<ReplacedVersion[]> {
  await whenArchived(appId);
  const copies = await mapConcurrently(await listNames(archiveDirOf(appId)), async (name) => {
    const dir = join(archiveDirOf(appId), name);
    // Written as the copy is archived; the first copy of a version has no time in its name.
    const replacedAtMs = (await stat(fileListOf(dir)).catch(() => undefined))?.mtimeMs ?? 0;
    return { dir, replacedAtMs };
  });
  return copies.sort((one, other) => one.replacedAtMs - other.replacedAtMs);
}

export async function removeArchive(appId: string): Promise<void> {
  await whenArchived(appId);
  await rm(archiveDirOf(appId), { recursive: true, force: true });
}

const archiveDirOf = (appId: string) =>
  join(dirname(getAppsRoot()), 'app-archives', sanitizeAppId(appId));

/** A version may be any text, such as "../x". */
function toFolderName(version: string): string {
  return version
    .slice(0, 64)
    .replace(/[^\w.+-]/g, '_')
    .replace(/^\.|\.$/g, '_');
}

/** An archived copy lists its files here. Those of older versions get their list when it is needed. */
const fileListOf = (copyDir: string) => join(copyDir, '.kivoagent', 'archived-files.json');

async function readFileList(copyDir: string): Promise<ArchivedFile[]> {
  const files = await readFile(fileListOf(copyDir), 'utf8')
    .then(JSON.parse)
    .catch(() => undefined);
  return files ?? writeFileList(copyDir);
}

async function writeFileList(copyDir: string): Promise<ArchivedFile[]> {
  const paths = (await listTree(copyDir)).files.filter(isAuthored);
  const files = await mapConcurrently(paths, async (path) => {
    return { path, ...(await hashFile(join(copyDir, path))) };
  });
  await mkdir(dirname(fileListOf(copyDir)), { recursive: true });
  await writeFile(fileListOf(copyDir), JSON.stringify(files));
  return files;
}

async function hashFile(path: string): Promise<{ size: number; hash: string }> {
  // Several times faster than a stream for each of many small files.
  await using file = await open(path);
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(256 * 1024);
  for (let size = 0; ; ) {
    const { bytesRead } = await file.read(buffer);
    if (bytesRead === 0) return { size, hash: hash.digest('base64') };
    hash.update(buffer.subarray(0, bytesRead));
    size += bytesRead;
  }
}

/** The rest is generated at each install and carries its time. */
function isAuthored(path: string): boolean {
  return path !== 'dna.db' && !path.startsWith('.kivoagent/');
}

/** Puts links in place of the files that another copy in the archive has too. */
async function linkKnownFiles(
  copyDir: string,
  files: readonly ArchivedFile[],
  archiveDir: string,
  archived: ReadonlyMap<string, readonly ArchivedFile[]>,
): Promise<void> {
  const known = new Map<string, string>();
  for (const [name, copy] of archived) {
    for (const { hash, path } of copy) known.set(hash, join(archiveDir, name, path));
  }
  await mapConcurrently(files, async ({ hash, path, size }) => {
    const source = known.get(hash);
    if (!source || (await stat(source).catch(() => undefined))?.size !== size) return;
    const temporary = join(copyDir, `${path}.linking`);
    // Not every disk has hard links.
    const isLinked = await link(source, temporary).then(
      () => true,
      () => false,
    );
    if (isLinked) await rename(temporary, join(copyDir, path));
  });
}

/** The first copy of a version has no time. */
function parseName(name: string): { version: string; time: number } {
  const [, version = name, time = 0] = /^(.*)-(\d+)-(?:main|branch)/.exec(name) ?? [];
  return { version, time: Number(time) };
}

/** The first copy of each version stays, and of the others the newest. */
function findSurplus(archived: ReadonlyMap<string, readonly ArchivedFile[]>): string[] {
  const copies = [...archived].map(([name, files]) => ({ name, files, ...parseName(name) }));
  copies.sort((one, other) => other.time - one.time);
  const counts = new Map<string, number>();
  const hashes = new Set(
    copies.filter(({ time }) => time === 0).flatMap(({ files }) => files.map(({ hash }) => hash)),
  );
  let bytes = 0;
  return copies.flatMap(({ name, files, version, time }, index) => {
    if (time === 0) return [];
    const count = (counts.get(version) ?? 0) + 1;
    counts.set(version, count);
    for (const { hash, size } of files) {
      if (!hashes.has(hash)) bytes += size;
      hashes.add(hash);
    }
    const isNewest = index === 0;
    return !isNewest && (count > MAX_COPIES_OF_VERSION || bytes > MAX_BYTES_OF_COPIES)
      ? [name]
      : [];
  });
}
