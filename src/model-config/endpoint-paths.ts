// The displayed base URL may be shorter than the catalog's, so endpoint paths are rebased onto it.
// Only paths are compared; hosts are ignored.
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';

interface EndpointPathSource {
  baseUrl: string;
  path: string;
  endpointPath?: string | undefined;
}

export function endpointPathForDisplayBase(
  source: EndpointPathSource,
  displayBaseUrl: string,
): string {
  const { baseUrl, path, endpointPath } = source;
  if (endpointPath) return safePath(endpointPath);
  const own = safePath(path);
  if (isUnsafe(path)) return own;
  const basePath = pathOf(baseUrl);
  if (basePath === undefined) return own;
  const full = join(basePath, own);
  const display = pathOf(displayBaseUrl);
  return display && startsWithPath(full, display) ? withSlash(full.slice(display.length)) : full;
}

/** Undefined for an invalid URL. */
function pathOf(url: string): string | undefined {
  const parsed = URL.parse(url);
  return parsed ? normalize(parsed.pathname) : undefined;
}

const safePath = (path: string) => withSlash(normalize(withSlash(path)));
const withSlash = (path: string) => (path.startsWith('/') ? path : `/${path}`);
const normalize = (path: string) =>
  isUnsafe(path) ? '' : withoutEndSlashes(path.replace(/\/{2,}/g, '/'));

function join(prefix: string, suffix: string): string {
  if (!prefix || startsWithPath(suffix, prefix)) return suffix;
  return suffix === '/' ? prefix : prefix + suffix;
}

const startsWithPath = (path: string, prefix: string) =>
  path === prefix || path.startsWith(`${prefix}/`);

/** Dot segments could escape the displayed base URL. */
const isUnsafe = (path: string) => path.split('/').some((part) => /^\.{1,2}$/.test(decode(part)));

function decode(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
