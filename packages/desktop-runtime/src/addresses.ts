// Custom schemes are served by a local server under reserved host names. This file maps between the
// two forms: `kivostrell://apps/ID/index.html` is
// `https://LABEL-OF-ID.apps.kivostrell.localhost/ID/index.html`.
import { createHash } from 'node:crypto';
import type { Scheme } from './interface.ts';

/** Browsers send nothing below `localhost` to a proxy. Older profiles keep their former name. */
export type TopName = 'localhost' | 'invalid';

let topName: TopName = 'localhost';

/** The pages' storage is keyed by their host names, so these belong to the profile. */
export function setTopName(name: TopName): void {
  topName = name;
}

export const domainOf = (scheme: string) => `${scheme}.${topName}`;

/** Other URLs are returned unchanged. */
export function toWebAddress(address: string, schemes: readonly Scheme[]): string {
  const scheme = schemes.find(({ name }) => address.startsWith(`${name}://`));
  if (!scheme) return address;
  const url = new URL(address);
  const host = isApart(scheme, url.host) ? `${folderLabel(url.pathname)}.${url.host}` : url.host;
  return `https://${host}.${domainOf(scheme.name)}${url.pathname}${url.search}${url.hash}`;
}

/** Other URLs are returned unchanged. */
export function toOwnAddress(address: string, schemes: readonly Scheme[]): string {
  if (!address.startsWith('https://')) return address;
  const url = new URL(address);
  const scheme = schemes.find(({ name }) => url.host.endsWith(`.${domainOf(name)}`));
  if (!scheme) return address;
  const names = url.host.slice(0, -domainOf(scheme.name).length - 1).split('.');
  const host = names.at(-1) as string;
  const label = isApart(scheme, host) ? folderLabel(url.pathname) : undefined;
  // A folder is only served from its own host name, so no page can reach another's storage.
  if (names.slice(0, -1).join('.') !== (label ?? '')) return address;
  return `${scheme.name}://${host}${url.pathname}${url.search}${url.hash}`;
}

export function isOwnAddress(address: string, schemes: readonly Scheme[]): boolean {
  return schemes.some(({ name }) => address.startsWith(`${name}://`));
}

/** Whether the URL is in a folder that has its own origin. */
export function hasFolderOrigin(address: string, schemes: readonly Scheme[]): boolean {
  const scheme = schemes.find(({ name }) => address.startsWith(`${name}://`));
  return scheme !== undefined && isApart(scheme, new URL(address).host);
}

function isApart(scheme: Scheme, host: string): boolean {
  return scheme.foldersApart?.includes(host) ?? false;
}

/** A DNS label of at most 63 characters; the hash keeps similar folder names distinct. */
function folderLabel(path: string): string {
  const folder = path.split('/')[1] ?? '';
  const readable = folder.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  const hash = createHash('sha256').update(folder).digest('hex').slice(0, 16);
  return `${readable.replace(/^-|-$/g, '').slice(0, 40)}-${hash}`.replace(/^-/, '');
}
