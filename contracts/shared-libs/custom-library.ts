import { isRecord, ownValue } from '../records.ts';

/** A library outside the registry, as an app's manifest names it. */
export interface CustomSharedLib {
  id: string;
  version: string;
  global: string;
  cdn: string;
  cdnFallback?: string;
  sizeKb?: number;
  integrity?: string;
}

/** Hosts that serve npm packages, each with the path below which its packages lie. */
const cdnPackagePaths: Readonly<Record<string, string>> = {
  'cdn.jsdelivr.net': '/npm/',
  'unpkg.com': '/',
};
export const ALLOWED_CDN_HOSTS: readonly string[] = Object.keys(cdnPackagePaths);

export const packageNamePattern = /^(?:@[\w.-]+\/)?\w[\w.-]*$/;
export const exactVersionPattern = /^\d+\.\d+\.\d+$/;
const identifierPattern = /^[A-Za-z_$][\w$]*$/;
const maxSizeKb = 50_000;

/** The first validation error, or undefined. */
export function validateCustomSharedLib(lib: unknown): string | undefined {
  if (!isRecord(lib)) return 'Custom lib must be an object';
  const { id, version, global, cdn, cdnFallback, sizeKb } = lib;
  if (!matches(id, packageNamePattern)) return `Invalid package name "${id}"`;
  if (!matches(version, exactVersionPattern)) {
    return `Version "${version}" must be exact (x.y.z), no ranges`;
  }
  if (!matches(global, identifierPattern)) return `Global "${global}" is not a valid JS identifier`;
  if (!cdn || typeof cdn !== 'string') return 'cdn URL is required';
  const problem =
    findUrlError('cdn', cdn) ??
    findSourceError(cdn, id, version) ??
    // The download ignores a fallback from elsewhere; the library still works without it.
    (cdnFallback ? findUrlError('cdnFallback', String(cdnFallback)) : undefined);
  if (problem) return problem;
  if (sizeKb === undefined || sizeKb === null) return undefined;
  if (typeof sizeKb !== 'number' || !(sizeKb > 0 && sizeKb <= maxSizeKb)) {
    return `sizeKb must be 1-${maxSizeKb}, got ${sizeKb}`;
  }
  return undefined;
}

function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

function findUrlError(field: string, address: string): string | undefined {
  const url = URL.parse(address);
  if (!url) return `Invalid ${field} URL "${address}"`;
  return url.protocol === 'https:' ? undefined : `${field} URL must use HTTPS`;
}

// Downloads are cached by id and version for all apps. A URL that names another package would let
// one app plant its code under a library that others load.
function findSourceError(cdn: string, id: string, version: string): string | undefined {
  const { hostname, port } = new URL(cdn);
  if (!ALLOWED_CDN_HOSTS.includes(hostname) || port) {
    return `cdn host "${hostname}" not allowed. Use: ${ALLOWED_CDN_HOSTS.join(', ')}`;
  }
  const named = findCdnPackage(cdn);
  if (named?.id !== id || named.version !== version) {
    return `cdn URL must name the package and version "${id}@${version}"`;
  }
  return undefined;
}

/** The package and exact version that an address on an allowed host names. */
export function findCdnPackage(address: string): { id: string; version: string } | undefined {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.port || /%(?:2f|5c|2e)/i.test(url.pathname)) {
    return undefined;
  }
  const path = ownValue(cdnPackagePaths, url.hostname);
  if (!path || !url.pathname.startsWith(path)) return undefined;
  const named = url.pathname.slice(path.length);
  const [, id, version] = /^((?:@[^/@]+\/)?[^/@]+)@(\d+\.\d+\.\d+)(?:\/|$)/.exec(named) ?? [];
  return id && version ? { id, version } : undefined;
}

/** The file name under which the library is cached. The cache adds the digest that an app declares. */
export function customLibraryFileName(id: string, version: string): string {
  return `${id.replace(/[^A-Za-z0-9._-]/g, '_')}-${version}.js`;
}
