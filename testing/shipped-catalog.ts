import { readFileSync } from 'node:fs';
import { type ProviderEntry, parseBundleCatalog } from '@kivostrell/model-catalog';

/** The provider catalog that ships with the program. */
export const shippedCatalog = parseBundleCatalog(
  readFileSync(new URL('../resources/catalog-fallback.json', import.meta.url), 'utf8'),
);

export function shippedProvider(id: string): ProviderEntry {
  const provider = shippedCatalog.providers.find((entry) => entry.id === id);
  if (!provider) throw new Error(`The shipped catalog has no provider "${id}"`);
  return provider;
}
