import { withoutEndSlashes } from '../end-slashes.ts';

/** Applied once each, in this order, so that a pasted page or API address gives the base. */
const STRIP_SUFFIXES = [/\/api\/marketplace\/?$/i, /\/market\/?$/i, /\/api\/?$/i];

/** The service's base address without query, fragment or trailing slash; empty if there is none. */
export function normalizeMarketplaceBaseUrl(input: string, fallback = ''): string {
  const text = input.trim() || fallback.trim();
  const url = isWebAddress(text) ? new URL(text) : undefined;
  const path = STRIP_SUFFIXES.reduce(
    (rest, suffix) => rest.replace(suffix, ''),
    withoutEndSlashes(url?.pathname ?? text),
  );
  return url ? url.origin + (path === '/' ? '' : path) : path;
}

export function joinMarketplaceUrl(baseUrl: string, path: string): string {
  return normalizeMarketplaceBaseUrl(baseUrl) + (path.startsWith('/') ? path : `/${path}`);
}

export function isWebAddress(text: string): boolean {
  return /^https?:$/.test(URL.parse(text)?.protocol ?? '');
}
