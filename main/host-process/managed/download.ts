// Downloads over https only, with limits on size and time.
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { fetchChecked } from '../../core/network.ts';
import { failingAs } from './install-error.ts';

const maxTextBytes = 1024 * 1024;
const maxFileBytes = 500 * 1024 * 1024;
/** A slow download may take as long as it needs, but not stall. */
const idleTimeoutMs = 30_000;

export interface DownloadOptions {
  signal?: AbortSignal | undefined;
  onProgress?: (bytesReceived: number, bytesTotal: number | undefined) => void;
  /** How errors name the request and the file. */
  names?: { request: string; file: string };
}

export async function fetchText(url: string, options: DownloadOptions = {}): Promise<string> {
  return (await buffer(readBody(url, maxTextBytes, options))).toString();
}

export function downloadFile(url: string, file: string, options: DownloadOptions = {}) {
  return failingAs('DOWNLOAD_FAILED', () =>
    pipeline(readBody(url, maxFileBytes, options), createWriteStream(file)),
  );
}

export async function computeFileSha256(file: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('hex');
}

async function* readBody(url: string, maxBytes: number, options: DownloadOptions) {
  const { signal, onProgress, names } = options;
  const own = new AbortController();
  const stalled = () => own.abort(new DOMException(`${url} stopped responding`, 'TimeoutError'));
  const timer = setTimeout(stalled, idleTimeoutMs);
  try {
    const signals = AbortSignal.any([own.signal, signal ?? []].flat());
    const response = await fetchChecked(url, requireHttps, signals);
    if (!response.ok) {
      const request = names ? `${names.request} fetch failed: ` : '';
      const status = `HTTP ${response.status} ${response.statusText}`;
      throw new Error(`${request}${status} from ${url}`);
    }
    const checkSize = (what: string, bytes: number) => {
      if (bytes > maxBytes)
        throw new Error(`${names?.file ?? url} ${what} ${bytes} exceeds ${maxBytes} cap`);
    };
    const total = Number(response.headers.get('content-length')) || undefined;
    checkSize('content-length', total ?? 0);
    let received = 0;
    for await (const chunk of response.body ?? []) {
      timer.refresh();
      received += chunk.length;
      checkSize('body length', received);
      onProgress?.(received, total);
      yield chunk;
    }
  } finally {
    clearTimeout(timer);
    own.abort();
  }
}

function requireHttps(url: URL): void {
  if (url.protocol !== 'https:') throw new Error(`${url} is not an https address`);
}
