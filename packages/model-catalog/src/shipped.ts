// The providers that the program knows without asking the catalog service.
import shippedCatalog from '../../../resources/catalog-fallback.json' with { type: 'json' };
import { findProviderById, matchProviderByHost } from './lookups.ts';
import type { Endpoint, ProtocolKind, ProviderEntry } from './types.ts';

export const shippedProviders = shippedCatalog.providers as readonly ProviderEntry[];

/** The provider that serves this address itself; undefined for a relay. */
export const findShippedProvider = (url: string): ProviderEntry | undefined =>
  matchProviderByHost(url, shippedProviders);

export const findShippedEndpoint = (id: string, protocol: ProtocolKind): Endpoint | undefined =>
  findProviderById(shippedProviders, id)?.protocols.find((one) => one.protocol === protocol);
