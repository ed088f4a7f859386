import { originalIdOf } from '../app-home/trial-copies.ts';
import { APP_CONTENT_SCHEMES } from './schemes.ts';

/** A parsed URL of the app-content scheme; the path segments are decoded. */
type ContentAddress =
  { host: 'apps'; appId: string; path: string[] } | { host: 'libs'; path: string[] };

/** Undefined unless every path segment is a plain name, which rules out path traversal. */
export function parseContentAddress(address: string): ContentAddress | undefined {
  const url = URL.parse(address);
  if (!url) return undefined;
  const names = url.pathname.split('/').slice(1);
  if (url.host === 'apps' && names.at(-1) === '') names[names.length - 1] = 'index.html';
  const parts = names.map(decodeName);
  if (parts.length === 0 || !parts.every((part) => part !== undefined)) return undefined;
  if (url.host === 'libs') return { host: 'libs', path: parts };
  const [appId, ...path] = parts;
  const isAppFile = url.host === 'apps' && appId !== undefined && path.length > 0;
  return isAppFile && /^[\w.-]+$/.test(appId) ? { host: 'apps', appId, path } : undefined;
}

/** A trial copy has its app's address, so that its errors and absolute links are the same. */
export function appAddress(appId: string, path = 'index.html'): string {
  return `kivostrell://apps/${originalIdOf(appId)}/${path}`;
}

/** Whether the address names one of this app's own files, under either scheme. */
export function isAddressOfApp(appId: string, address: string): boolean {
  const isOwnScheme = APP_CONTENT_SCHEMES.some(({ name }) => address.startsWith(`${name}://`));
  const parsed = isOwnScheme ? parseContentAddress(address) : undefined;
  return parsed?.host === 'apps' && parsed.appId === originalIdOf(appId);
}

function decodeName(encoded: string): string | undefined {
  try {
    const name = decodeURIComponent(encoded);
    // On Windows a colon denotes a drive or an alternate data stream, and trailing dots are
    // dropped.
    const isPlain = !/^\.*$|[/\\\0]/.test(name);
    const isSafe = process.platform !== 'win32' || !/:|\.$/.test(name);
    return isPlain && isSafe ? name : undefined;
  } catch {
    return undefined;
  }
}
