// Libraries that apps request from a CDN, downloaded once and shared by all apps.
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import {
  ALLOWED_CDN_HOSTS,
  customLibraryFileName,
  findCdnPackage,
} from '../../contracts/shared-libs/custom-library.ts';
import { getDotFolder } from '../core/paths.ts';
import { isPlainFileName } from './shared-libraries.ts';

const smallestLibraryBytes = 100;

export const getCustomLibrariesFolder = () => join(getDotFolder(), 'custom-libs');

export function hasCustomLibrary(fileName: string): boolean {
  return isPlainFileName(fileName) && existsSync(join(getCustomLibrariesFolder(), fileName));
}

/** Returns the number of bytes written. */
export async function downloadCustomLibrary(
  cdnUrl: string,
  fileName: string,
  fallbackUrl?: string,
): Promise<number> {
  if (!isPlainFileName(fileName)) throw new Error('Invalid filename');
  const urlError = findUrlError(cdnUrl, fileName);
  if (urlError) throw new Error(urlError);
  const folder = getCustomLibrariesFolder();
  await mkdir(folder, { recursive: true });

  let response = await fetch(cdnUrl);
  if (!response.ok && fallbackUrl && !findUrlError(fallbackUrl, fileName)) {
    response = await fetch(fallbackUrl);
  }
  if (!response.ok) throw new Error(`Download failed: ${response.status}`);
  const content = await response.bytes();
  if (content.length < smallestLibraryBytes) throw new Error('Downloaded file too small');
  await atomicWrite(join(folder, fileName), content);
  return content.length;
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
