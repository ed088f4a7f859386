// Rewrites the former brand's names in the files of an app.
import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { atomicWrite, isTemporaryName } from '@kivostrell/node-kit/atomic-write';
import { brandRename } from '../../contracts/brand-rename.ts';
import { mapConcurrently } from '../../contracts/map-concurrently.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { isPackagePath } from '../../contracts/package/paths.ts';
import { isRecord } from '../../contracts/records.ts';
import { isDiskFull } from '../core/disk-full.ts';

const textExtensions = /^\.(?:html?|[mc]?js|jsx|tsx?|css|json|svg|txt|md|ya?ml|xml)$/i;
const skippedFolders = ['.git', 'node_modules'];
/** Other former names are parts of ordinary words, so they count only beside one of these. */
const unmistakableNames = /quarn(?:strell|velk|agent)|plim[-_]?bridge|\bvelk\.json\b/i;

/** Runs one step on one path and returns undefined if it fails. */
type Guard = <T>(
  step: string,
  path: string,
  work: (path: string) => Promise<T>,
) => Promise<T | undefined>;

/** Whether an app with these files was made for the former brand. */
export async function isOfFormerBrand(
  files: readonly { path: string; read(): Promise<Buffer> }[],
): Promise<boolean> {
  const found = await mapConcurrently(files, async ({ path, read }) => {
    if (unmistakableNames.test(basename(path))) return true;
    const isText = textExtensions.test(extname(path));
    return isText && unmistakableNames.test((await read()).toString('latin1'));
  });
  return found.includes(true);
}

/**
 * Never throws and never renames the folder itself. An app that names the former brand nowhere keeps
 * every byte.
 */
export async function rebrandAppDir(
  folder: string,
): Promise<{ changed: boolean; errors: string[] }> {
  const errors: string[] = [];
  const guarded: Guard = (step, path, work) =>
    work(path).catch((error) => void errors.push(`${step} ${path}: ${messageOf(error)}`));

  const changed = await guarded('rebrandAppDir', folder, async () => {
    if (!existsSync(folder)) return false;
    const files = (await listChildrenFirst(folder)).filter(({ isFile }) => isFile);
    const unread = files.map(({ path }) => ({ path, read: () => readFile(path) }));
    if (!(await isOfFormerBrand(unread))) return false;
    await rewriteContents(folder, guarded);
    await renameAndRehash(folder, guarded);
    return true;
  });
  return { changed: changed === true, errors };
}

/**
 * Rebrands all copies in a container that nothing else is using, and finishes an interrupted attempt.
 * Returns the errors of single files; throws on a full disk.
 */
export async function rebrandContainer(folder: string): Promise<string[]> {
  const errors: string[] = [];
  const guarded: Guard = (step, path, work) =>
    work(path).catch((error) => {
      if (isDiskFull(error)) throw error;
      return void errors.push(`${step} ${path}: ${messageOf(error)}`);
    });
  for (const { path, isFile } of await listChildrenFirst(folder)) {
    if (isFile && isTemporaryName(path)) await rm(path);
  }
  await rewriteContents(folder, guarded);
  await renameAndRehash(folder, guarded);
  return errors;
}

async function rewriteContents(folder: string, guarded: Guard): Promise<void> {
  const texts = (await listChildrenFirst(folder)).filter(
    ({ path, isFile }) => isFile && textExtensions.test(extname(path)),
  );
  await mapConcurrently(texts, ({ path }) => guarded('content', path, rewrite));
}

async function renameAndRehash(folder: string, guarded: Guard): Promise<void> {
  for (const { path } of await listChildrenFirst(folder))
    await guarded('rename', path, renameEntry);
  for (const { path } of await listChildrenFirst(folder)) {
    if (basename(path) === 'manifest.json') await guarded('manifest', path, recomputeHashes);
  }
}

async function listChildrenFirst(folder: string): Promise<{ path: string; isFile: boolean }[]> {
  const found = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory() && skippedFolders.includes(entry.name)) continue;
    if (entry.isDirectory()) found.push(...(await listChildrenFirst(path)));
    found.push({ path, isFile: entry.isFile() });
  }
  return found;
}

/** A file in another encoding would be ruined by decoding it as UTF-8, so it stays as it is. */
async function rewrite(path: string): Promise<void> {
  const bytes = await readFile(path);
  if (!isUtf8(bytes)) return;
  const text = bytes.toString('utf8');
  const renamed = brandRename(text);
  if (renamed === text) return;
  const { mode } = await stat(path);
  await atomicWrite(path, renamed, { mode });
  await chmod(path, mode);
}

async function renameEntry(path: string): Promise<void> {
  const target = join(dirname(path), brandRename(basename(path)));
  if (!existsSync(target)) await rename(path, target);
}

async function recomputeHashes(manifestPath: string): Promise<void> {
  const folder = dirname(manifestPath);
  const manifest = readJsonRecord(folder, 'manifest.json');
  if (!Array.isArray(manifest?.entries)) return;
  for (const entry of manifest.entries.filter(isRecord)) {
    const { path } = entry;
    if (!isPackagePath(path) || path === 'manifest.json') continue;
    if (!existsSync(join(folder, path))) continue;
    const bytes = await readFile(join(folder, path));
    entry.sha256 = createHash('sha256').update(bytes).digest('hex');
    entry.size = bytes.length;
  }
  await atomicWrite(manifestPath, JSON.stringify(manifest, null, 2));
}
