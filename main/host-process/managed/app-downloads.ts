// Executables that one app downloads for itself, from the address and digest in its manifest.
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import { withFolderLock } from '../../app-home/container-lock.ts';
import { computeFileSha256 } from './download.ts';
import { appDownloadsDir, executableName, safeName } from './folders.ts';
import { installArtifact, removeFolder } from './install-artifact.ts';

interface AppDownload {
  name: string;
  download_url: string;
  sha256: string;
}

const pathOf = (appId: string, name: string) =>
  join(appDownloadsDir(appId), executableName(safeName(name)));

/** The file, if it is the declared one: an update of the app may have changed the digest. */
export async function findAppDownload(appId: string, { name, sha256 }: AppDownload) {
  const path = pathOf(appId, name);
  return existsSync(path) && (await digestOf(path)) === sha256 ? path : undefined;
}

/** Kept by path, because hashing a large program would delay each of its starts. */
const digests = new Map<string, { stamp: string; digest: string }>();

async function digestOf(path: string): Promise<string> {
  const { ino, size, mtimeMs } = await stat(path);
  const stamp = `${ino}:${size}:${mtimeMs}`;
  const known = digests.get(path);
  if (known?.stamp === stamp) return known.digest;
  const digest = await computeFileSha256(path);
  digests.set(path, { stamp, digest });
  return digest;
}

export function installAppDownload(appId: string, wanted: AppDownload, signal?: AbortSignal) {
  const path = pathOf(appId, wanted.name);
  return withFolderLock(path, async () => {
    if (await findAppDownload(appId, wanted)) return;
    const { download_url: url, sha256 } = wanted;
    const folder = `${path}.verified`;
    await installArtifact({ url, sha256, isArchive: false, executable: 'file' }, folder, {
      signal,
    });
    await renameWithRetry(join(folder, 'file'), path);
    await removeFolder(folder);
  });
}
