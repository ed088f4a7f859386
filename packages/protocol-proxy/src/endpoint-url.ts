// Builds a model's endpoint URL. The engine and the connection test share this, so both use the
// same URL for a route.
import { type ConcreteProtocol, endpointSuffixes } from './protocols.ts';

export const endpointUrl = (baseUrl: string, protocol: ConcreteProtocol, endpointPath?: string) =>
  joinEndpointPath(baseUrl, endpointPath?.trim() || endpointSuffixes[protocol]);

/**
 * Joins a base URL, with or without a version, and a path that is relative to the host or to the
 * base URL. Overlapping segments appear only once.
 */
export function joinEndpointPath(baseUrl: string, endpointPath: string): URL {
  const { origin, pathname } = new URL(baseUrl.trim());
  const base = segmentsOf(pathname);
  const path = segmentsOf(endpointPath);
  return new URL(
    `${origin}/${[...base.slice(0, base.length - overlap(base, path)), ...path].join('/')}`,
  );
}

const segmentsOf = (path: string) => path.split('/').filter((segment) => segment !== '');

/** How many segments at the end of the base address the path repeats. */
function overlap(base: readonly string[], path: readonly string[]): number {
  for (let count = Math.min(base.length, path.length); count > 0; count--) {
    const end = base.slice(-count).join('/').toLowerCase();
    if (end === path.slice(0, count).join('/').toLowerCase()) return count;
  }
  // If the base path is only a version, a path with its own version is relative to the host.
  return base.length === 1 && isVersion(base[0]) && path.some(isVersion) ? 1 : 0;
}

const isVersion = (segment: string | undefined) => /^v\d+$/i.test(segment ?? '');
