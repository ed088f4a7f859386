// The last good frame of each app. The shell shows it while a lost view is rebuilt.
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { getUserDataDir } from '../../core/paths.ts';

const cache = new Map<string, string>();

export async function writeThumbnail(appId: string, jpeg: Buffer): Promise<void> {
  await mkdir(folder(), { recursive: true });
  await atomicWrite(pathOf(appId), jpeg);
  cache.set(appId, toDataUrl(jpeg));
}

export async function readThumbnailDataUrl(appId: string): Promise<string | null> {
  if (!cache.has(appId)) {
    const jpeg = await readFile(pathOf(appId)).catch(() => undefined);
    if (jpeg?.length) cache.set(appId, toDataUrl(jpeg));
  }
  return cache.get(appId) ?? null;
}

export async function clearThumbnail(appId: string): Promise<void> {
  cache.delete(appId);
  await rm(pathOf(appId)).catch(() => {});
}

/** Deletes the thumbnails of all other apps. */
export async function runThumbnailGC(installedAppIds: Iterable<string>) {
  const wanted = new Set(Array.from(installedAppIds, fileNameOf));
  const names = await readdir(folder()).catch(() => []);
  const result = { deleted: [] as string[], kept: 0 };
  for (const name of names.filter((name) => name.endsWith('.jpg'))) {
    if (wanted.has(name)) result.kept++;
    else
      await rm(join(folder(), name)).then(
        () => result.deleted.push(name),
        () => {},
      );
  }
  return result;
}

const folder = () => join(getUserDataDir(), 'wcv-thumb');
const fileNameOf = (appId: string) => `${appId.replace(/[^\w.-]/g, '_').slice(0, 200)}.jpg`;
const pathOf = (appId: string) => join(folder(), fileNameOf(appId));
const toDataUrl = (jpeg: Buffer) => `data:image/jpeg;base64,${jpeg.toString('base64')}`;
