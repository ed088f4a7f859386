// Holds this process's current catalog.
import type { CatalogV1 } from './types.ts';

export type CatalogSource = 'bundle' | 'cloud';

let held: { catalog: CatalogV1; source: CatalogSource } | undefined;

export const getCatalog = (): CatalogV1 | null => held?.catalog ?? null;

/** Replaces the current catalog if this one is newer, and returns whether it did. */
export function setCatalogIfNewer(catalog: CatalogV1, source: CatalogSource): boolean {
  if (held && catalog.data_version <= held.catalog.data_version) return false;
  held = { catalog, source };
  return true;
}
