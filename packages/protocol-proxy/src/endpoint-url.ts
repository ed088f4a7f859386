// The one place that says at which address a model is called. The engine and the connection test
// both ask here, so a route that passed its test is a route that works.
import { type ConcreteProtocol, endpointSuffixes } from './protocols.ts';

/**
 * Routes come in several shapes: a base address with or without its version, and a path that counts
 * from the host, from the base address, or repeats the end of it. Nothing is doubled.
 */
export function endpointUrl(
  baseUrl: string,
  protocol: ConcreteProtocol,
  endpointPath?: string,
): URL {
  const { origin, pathname } = new URL(baseUrl.trim());
  const base = segmentsOf(pathname);
  const path = segmentsOf(endpointPath?.trim() || endpointSuffixes[protocol]);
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
  // Below the host's bare version stands no second one: such a path counts from the host.
  return base.length === 1 && isVersion(base[0]) && path.some(isVersion) ? 1 : 0;
}

const isVersion = (segment: string | undefined) => /^v\d+$/i.test(segment ?? '');
