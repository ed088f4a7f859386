// Downloads over https only, with limits on size and time.
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { fetchChecked } from '../../core/network.ts';
import { failingAs, InstallError } from './install-error.ts';

const maxTextBytes = 1024 * 1024;
const maxFileBytes = 500 * 1024 * 1024;
/** A slow download may take as long as it needs, but not stall. */
const idleTimeoutMs = 30_000;

export interface DownloadOptions {
  signal?: AbortSignal | undefined;
  onProgress?: (bytesReceived: number, bytesTotal: number | undefined) => void;
}

export async function fetchText(url: string, signal?: AbortSignal): Promise<string> {
  return (await buffer(readBody(url, maxTextBytes, { signal }))).toString();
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

export async function verifyFile(file: string, sha256: string, label: string): Promise<void> {
  const computed = await computeFileSha256(file);
  if (computed === sha256.toLowerCase()) return;
  throw new InstallError(
    'CHECKSUM_FAILED',
    `sha256 mismatch for ${label}: expected ${sha256}, got ${computed}. Refusing to install.`,
  );
}

async function* readBody(url: string, maxBytes: number, { signal, onProgress }: DownloadOptions) {
  const own = new AbortController();
  const stalled = () => own.abort(new DOMException(`${url} stopped responding`, 'TimeoutError'));
  const timer = setTimeout(stalled, idleTimeoutMs);
  try {
    const response = await request(url, AbortSignal.any([own.signal, signal ?? []].flat()));
    const total = Number(response.headers.get('content-length')) || undefined;
    let received = 0;
    for await (const chunk of response.body ?? []) {
      timer.refresh();
      received += chunk.length;
      if (Math.max(received, total ?? 0) > maxBytes) {
        throw new Error(`${url} exceeds the cap of ${maxBytes} bytes`);
      }
      onProgress?.(received, total);
      yield chunk;
    }
  } finally {
    clearTimeout(timer);
    own.abort();
  }
}

async function request(address: string, signal: AbortSignal): Promise<Response> {
  const response = await fetchChecked(address, requireHttps, signal);
  if (response.ok) return response;
  await response.body?.cancel();
  throw new Error(`HTTP ${response.status} ${response.statusText} from ${address}`);
}

function requireHttps(url: URL): void {
  if (url.protocol !== 'https:') throw new Error(`${url} is not an https address`);
}
