// Downloads a package over https from known hosts only, and takes one file out of it.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { buffer } from 'node:stream/consumers';
import { findProxyAgent } from '@kivostrell/kivoagent/model/proxy';
import { Parser } from 'tar';

const MAX_REDIRECTS = 3;
const REDIRECT_STATUSES = [301, 302, 307, 308];

interface DownloadOptions {
  /** Also binds the targets of redirects. */
  allowedHosts: readonly string[];
  /** How long the connection may stay idle. */
  timeoutMs: number;
}

export async function fetchHttpsPayload(
  address: string,
  options: DownloadOptions,
): Promise<Buffer> {
  let url = new URL(address);
  for (let redirects = 0; ; redirects++) {
    if (url.protocol !== 'https:') throw new Error(`refused non-https url: ${url.protocol}`);
    if (!options.allowedHosts.includes(url.hostname)) {
      throw new Error(`refused ${redirects > 0 ? 'redirect' : 'unexpected'} host: ${url.hostname}`);
    }
    const response = await request(url, options.timeoutMs);
    const { statusCode = 0, headers } = response;
    if (statusCode === 200) return buffer(response);
    response.destroy();
    if (!REDIRECT_STATUSES.includes(statusCode)) throw new Error(`HTTP ${statusCode}`);
    if (!headers.location) throw new Error('redirect without location');
    if (redirects === MAX_REDIRECTS) throw new Error('too many redirects');
    url = new URL(headers.location, url);
  }
}

export function verifySubresourceIntegrity(bytes: Uint8Array, integrity: string): boolean {
  const [, algorithm, digest] = /^(sha256|sha384|sha512)-(.+)$/.exec(integrity) ?? [];
  return algorithm !== undefined && createHash(algorithm).update(bytes).digest('base64') === digest;
}

/** In memory: nothing of the archive is written to disk or run. */
export async function extractSingleFileFromTgz(archive: Buffer, path: string): Promise<Buffer> {
  let content: Promise<Buffer> | undefined;
  const parser = new Parser({
    strict: true,
    filter: (name, entry) => name === path && 'type' in entry && entry.type === 'File',
    onReadEntry(entry) {
      content = entry.concat();
    },
  });
  const ended = once(parser, 'end');
  parser.end(archive);
  await ended;
  if (!content) throw new Error(`${path} is missing from the package`);
  return content;
}

async function request(url: URL, timeoutMs: number): Promise<IncomingMessage> {
  const agent = (await findProxyAgent(url)) ?? false;
  return new Promise((resolve, reject) => {
    let response: IncomingMessage | undefined;
    const outgoing = get(url, { timeout: timeoutMs, agent }, (incoming) => {
      response = incoming;
      resolve(incoming);
    });
    outgoing.on('timeout', () => (response ?? outgoing).destroy(new Error('timeout')));
    outgoing.on('error', reject);
  });
}
