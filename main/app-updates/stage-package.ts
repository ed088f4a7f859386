// Brings an update's package into the staging folder. The caller removes the file, also on failure.
import { createHash, randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { copyFile, mkdir, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { UpdateSource } from '../../contracts/install/update-state.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { githubHeaders } from './github-source.ts';
import { MissingAtSourceError, requestFromSource } from './source-request.ts';
import { STAGING_SUBDIR, sanitizeKey } from './update-store.ts';

const DOWNLOAD_TIMEOUT_MS = 60_000;

export function chooseStagedPath(userDataDir: string, appId: string): string {
  const name = `${sanitizeKey(appId)}-${Date.now()}-${randomBytes(4).toString('hex')}.kivo`;
  return join(userDataDir, STAGING_SUBDIR, name);
}

/** Returns the package's SHA-256 digest. */
export async function stagePackage(
  { type }: UpdateSource,
  location: string,
  stagedPath: string,
  onPercent: (percent: number | undefined) => void = () => {},
): Promise<string> {
  try {
    await mkdir(dirname(stagedPath), { recursive: true });
    if (type === 'directory') await stageFromDirectory(location, stagedPath);
    else {
      const headers = type === 'github' ? githubHeaders(location) : {};
      await downloadArtifact(location, stagedPath, headers, onPercent);
    }
    const hash = createHash('sha256');
    for await (const chunk of createReadStream(stagedPath)) hash.update(chunk);
    return hash.digest('hex');
  } catch (error) {
    const problem = `${type === 'directory' ? 'copy' : 'download'} failed: ${messageOf(error)}`;
    // Only the marketplace withdraws releases. A repository may just be between two commits.
    const isWithdrawn = type === 'marketplace' && error instanceof MissingAtSourceError;
    throw isWithdrawn ? new MissingAtSourceError(problem) : new Error(problem);
  }
}

async function stageFromDirectory(path: string, stagedPath: string): Promise<void> {
  const info = await stat(path).catch(() => undefined);
  if (!info) throw new Error(`source artifact not found: ${path}`);
  if (!info.isFile()) throw new Error(`source artifact is not a regular file: ${path}`);
  await copyFile(path, stagedPath);
}

async function downloadArtifact(
  url: string,
  stagedPath: string,
  headers: Record<string, string>,
  onPercent: (percent: number | undefined) => void,
) {
  const save = async (response: Response) => {
    const { ok, status, statusText } = response;
    const problem = `HTTP ${status} ${statusText}`.trim();
    if (status === 404) throw new MissingAtSourceError(problem);
    if (!ok) throw new Error(problem);
    await writeFile(stagedPath, countBytes(response, onPercent));
  };
  const request = { headers, timeoutMs: DOWNLOAD_TIMEOUT_MS, activity: 'download' } as const;
  await requestFromSource(url, save, request);
  if ((await stat(stagedPath)).size === 0) throw new Error('downloaded artifact is empty');
}

async function* countBytes(
  { headers, body }: Response,
  onPercent: (percent: number | undefined) => void,
): AsyncGenerator<Uint8Array> {
  const total = Number(headers.get('content-length')) || undefined;
  let received = 0;
  let reported: number | undefined = -1;
  for await (const chunk of body ?? []) {
    received += chunk.length;
    const percent = total && Math.min(100, Math.floor((received / total) * 100));
    if (percent !== reported) onPercent(percent);
    reported = percent;
    yield chunk;
  }
}
