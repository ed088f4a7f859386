// Fetches from the release folder. A file gets its name only when it is complete and verified.
import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { PROGRAM_SCAN_MS, renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import { isLoopbackHost } from '@kivostrell/node-kit/loopback-host';

const MAX_REDIRECTS = 5;
const IDLE_TIMEOUT_MS = 30_000;
const PROGRESS_INTERVAL_MS = 300;

export type Fetch = (url: URL, init: RequestInit) => Promise<Response>;

export interface Source {
  url: URL;
  fetch: Fetch;
  /** Asked for the address and for each redirect. */
  isAllowed(url: URL): boolean;
}

export interface DownloadProgress {
  transferred: number;
  total: number | null;
  bytesPerSecond: number;
}

export interface DownloadOptions {
  /** Base64. */
  sha512: string;
  acceptsContentType?(header: string | null): boolean;
  onProgress(progress: DownloadProgress): void;
}

export const isSecure = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || (protocol === 'http:' && isLoopbackHost(hostname));

const failure = (reason: string) => new Error(`download failed: ${reason}`);

export async function sha512Of(file: string): Promise<string> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('base64');
}

export async function fetchText(source: Source): Promise<string> {
  return (await request(source, AbortSignal.timeout(2 * IDLE_TIMEOUT_MS))).text();
}

export async function downloadVerified(source: Source, target: string, options: DownloadOptions) {
  const partial = `${target}.${randomUUID()}.part`;
  const stop = new AbortController();
  const idle = setTimeout(() => stop.abort(failure('the server stopped sending')), IDLE_TIMEOUT_MS);
  try {
    const response = await request(source, stop.signal);
    const type = response.headers.get('content-type');
    if (options.acceptsContentType?.(type) === false) {
      throw failure(`unexpected content type ${type}`);
    }
    const total = readLength(response);
    await mkdir(dirname(target), { recursive: true });
    await pipeline(
      readVerified(response, total, options, () => idle.refresh()),
      createWriteStream(partial, { flush: true }),
    );
    await renameWithRetry(partial, target, PROGRAM_SCAN_MS);
  } catch (error) {
    throw stop.signal.reason ?? error;
  } finally {
    clearTimeout(idle);
    stop.abort();
    await rm(partial, { force: true });
  }
}

async function* readVerified(
  response: Response,
  total: number | null,
  { sha512, onProgress }: DownloadOptions,
  onData: () => void,
) {
  const hash = createHash('sha512');
  const startedAt = Date.now();
  let [transferred, reportedAt] = [0, 0];
  try {
    for await (const chunk of response.body ?? []) {
      onData();
      transferred += chunk.length;
      hash.update(chunk);
      if (Date.now() - reportedAt > PROGRESS_INTERVAL_MS) {
        reportedAt = Date.now();
        const seconds = Math.max(1, reportedAt - startedAt) / 1000;
        onProgress({ transferred, total, bytesPerSecond: Math.round(transferred / seconds) });
      }
      yield chunk;
    }
  } catch (error) {
    // With a known length, the message below says more than the socket's.
    if (total === null || transferred === total) throw error;
  }
  if (transferred === 0) throw failure('empty response body');
  if (total !== null && transferred !== total) {
    throw failure(`incomplete response (${transferred}/${total})`);
  }
  if (hash.digest('base64') !== sha512) throw failure('sha512 checksum mismatch');
}

function readLength({ headers }: Response): number | null {
  const header = headers.get('content-length');
  if (header === null) return null;
  const length = Number(header);
  if (Number.isSafeInteger(length) && length > 0) return length;
  throw failure(`invalid content length ${header}`);
}

async function request({ url, fetch, isAllowed }: Source, signal: AbortSignal): Promise<Response> {
  const headers = { 'accept-encoding': 'identity', 'cache-control': 'no-cache' };
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!isAllowed(url)) throw failure(`${url.origin}${url.pathname} is not a permitted address`);
    const response = await fetch(url, { headers, redirect: 'manual', signal });
    if (response.ok) return response;
    await response.body?.cancel();
    const location = response.headers.get('location');
    if (!location) throw failure(`HTTP ${response.status}`);
    url = new URL(location, url);
  }
  throw failure('too many redirects');
}
