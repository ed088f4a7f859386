// Libraries that apps request from a CDN, downloaded once and shared by all apps.
import { createHash } from 'node:crypto';
import { link, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import {
  ALLOWED_CDN_HOSTS,
  type CustomSharedLib,
  customLibraryFileName,
  findCdnPackage,
} from '../../contracts/shared-libs/custom-library.ts';
import { fetchChecked } from '../core/network.ts';
import { getDotFolder } from '../core/paths.ts';
import { isPlainFileName } from './shared-libraries.ts';

const smallestLibraryBytes = 100;
/** Limits the silence, not the download: a library can be large and the line slow. */
const maxSilenceMs = 30_000;

export const getCustomLibrariesFolder = () => join(getDotFolder(), 'custom-libs');

/** The name of the cached file with this digest. Without one, that of the first download. */
async function findCachedFile(fileName: string, integrity?: string): Promise<string | undefined> {
  if (!isPlainFileName(fileName)) return undefined;
  const names = integrity ? [nameWithDigest(fileName, integrity), fileName] : [fileName];
  for (const name of names) {
    const content = await readFile(join(getCustomLibrariesFolder(), name)).catch(() => undefined);
    if (content && matchesIntegrity(content, integrity)) return name;
  }
  return undefined;
}

/** Apps may use different files of one package, and must not take them from each other. */
function nameWithDigest(fileName: string, integrity: string): string {
  const digest = createHash('sha256').update(integrity).digest('hex').slice(0, 32);
  return `${fileName.replace(/\.js$/, '')}-${digest}.js`;
}

export const hasCustomLibrary = async (fileName: string, integrity?: string): Promise<boolean> =>
  (await findCachedFile(fileName, integrity)) !== undefined;

/** The name of the library's file in the cache. A file that fails the digest counts as missing. */
export const findCustomLibrary = ({ id, version, integrity }: CustomSharedLib) =>
  findCachedFile(customLibraryFileName(id, version), integrity);

/** Downloads a library that is missing or fails its digest. False when it cannot be used. */
export async function ensureCustomLibrary(library: CustomSharedLib): Promise<boolean> {
  if (await findCustomLibrary(library)) return true;
  const { id, version, cdn, cdnFallback, integrity } = library;
  try {
    await downloadCustomLibrary(cdn, customLibraryFileName(id, version), cdnFallback, integrity);
    return true;
  } catch (error) {
    console.warn(`[custom-lib] ${id}@${version} was not downloaded:`, error);
    return false;
  }
}

/** Returns the number of bytes written. */
export async function downloadCustomLibrary(
  cdnUrl: string,
  fileName: string,
  fallbackUrl?: string,
  integrity?: string,
): Promise<number> {
  if (!isPlainFileName(fileName)) throw new Error('Invalid filename');
  const urlError = findUrlError(cdnUrl, fileName);
  if (urlError) throw new Error(urlError);
  const folder = getCustomLibrariesFolder();
  await mkdir(folder, { recursive: true });

  const hasFallback = fallbackUrl && !findUrlError(fallbackUrl, fileName);
  // Some networks block one of the CDNs, so a connection that fails must not end the download.
  const first = await fetchFromCdn(cdnUrl, fileName).catch((error) => {
    if (!hasFallback) throw error;
  });
  const response = first?.ok || !hasFallback ? first : await fetchFromCdn(fallbackUrl, fileName);
  if (!response?.ok) throw new Error(`Download failed: ${response?.status}`);
  const { content } = response;
  if (content.length < smallestLibraryBytes) throw new Error('Downloaded file too small');
  if (!matchesIntegrity(content, integrity)) throw new Error('Integrity check failed');
  if (integrity) {
    const file = join(folder, nameWithDigest(fileName, integrity));
    await atomicWrite(file, content);
    // For apps that declare no digest, unless they have a file already.
    await link(file, join(folder, fileName)).catch(() => {});
  } else {
    await atomicWrite(join(folder, fileName), content);
  }
  return content.length;
}

/** Legacy manifests may declare no digest. One that is declared but malformed never matches. */
function matchesIntegrity(content: Uint8Array, integrity: string | undefined): boolean {
  if (!integrity) return true;
  const [, algorithm, digest = ''] = /^(sha(?:256|384|512))-(.+)$/.exec(integrity) ?? [];
  if (!algorithm) return false;
  return createHash(algorithm).update(content).digest().equals(Buffer.from(digest, 'base64'));
}

async function fetchFromCdn(address: string, fileName: string) {
  const check = ({ href }: URL) => {
    const urlError = findUrlError(href, fileName);
    if (urlError) throw new Error(urlError);
  };
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error('the CDN fell silent')), maxSilenceMs);
  try {
    const { ok, status, body } = await fetchChecked(address, check, silence.signal);
    const chunks: Uint8Array[] = [];
    for await (const chunk of body ?? []) {
      timer.refresh();
      chunks.push(chunk);
    }
    return { ok, status, content: Buffer.concat(chunks) };
  } finally {
    clearTimeout(timer);
  }
}

function findUrlError(address: string, fileName: string): string | undefined {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:') return 'Invalid CDN URL';
  if (!ALLOWED_CDN_HOSTS.includes(url.hostname)) return `CDN host not allowed: ${url.hostname}`;
  // Other apps load the file under this name, so it must be the package that the name says.
  const named = findCdnPackage(address);
  if (named && customLibraryFileName(named.id, named.version) === fileName) return undefined;
  return `CDN URL must name the package and version of ${fileName}`;
}
