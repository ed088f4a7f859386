// Resolves the form to the endpoint that is tested and then saved.
import { resolveEndpoint } from '@kivostrell/model-catalog/lookups';
import type { Endpoint, ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { endpointUrl } from '@kivostrell/protocol-proxy/endpoint-url';
import { endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import { withoutEndSlashes } from '../../../contracts/end-slashes.ts';
import { findProviderByLegacyLabel } from '../catalog-migration.ts';
import { endpointPathForDisplayBase } from '../endpoint-paths.ts';
import { SETUP_CONCRETE_PROTOCOLS } from '../probe-decisions.ts';
import { hostOf, stripVersionPath } from '../route-helpers.ts';
import { initialProbe, type ProbeRow, type ProtocolProbe, type SetupForm } from './form.ts';

export interface SetupTarget {
  protocol: ProtocolKind;
  baseUrl: string;
  /** Relative to `baseUrl`. */
  endpointPath: string;
}

type Providers = readonly ProviderEntry[];

export const isConcreteProtocol = (value: unknown): value is ProtocolKind =>
  (SETUP_CONCRETE_PROTOCOLS as readonly unknown[]).includes(value);

export const selectedProviderOf = (form: SetupForm, providers: Providers) =>
  findProviderByLegacyLabel(providers, form.selectedLabel);

/** The chosen protocol where the provider offers it, else the model's own. */
export function officialEndpointOf(form: SetupForm, providers: Providers): Endpoint | undefined {
  const provider = selectedProviderOf(form, providers);
  if (!provider || provider.protocols.length === 0) return undefined;
  return resolveEndpoint(provider, form.model, form.selectedProtocol ?? undefined);
}

export function setupTargetOf(form: SetupForm, providers: Providers): SetupTarget | undefined {
  if (form.configMode === 'connection') return connectionTargetOf(form);
  const endpoint = officialEndpointOf(form, providers);
  if (!endpoint) return undefined;
  const { protocol, baseUrl, endpointPath, path } = endpoint;
  return targetAt(baseUrl, protocol, endpointPath || path);
}

function connectionTargetOf(form: SetupForm): SetupTarget | undefined {
  const baseUrl = stripVersionPath(form.customBaseUrl);
  if (!hostOf(baseUrl)) return undefined;
  const { knownProvider, probe } = form;
  const selected = isConcreteProtocol(probe.selected) ? probe.selected : undefined;
  if (knownProvider && (!selected || offers(knownProvider, selected))) {
    return catalogTargetOf(knownProvider, form.customModel, selected);
  }
  const protocol = selected ?? form.hintedProtocol ?? 'openai-chat';
  const row = probe[protocol];
  return targetAt(
    row.baseUrl ?? baseUrl,
    protocol,
    row.endpoint || defaultEndpointFor(protocol, baseUrl),
  );
}

/** The provider's endpoint for display: its base URL has no trailing version. */
export function catalogTargetOf(
  provider: ProviderEntry,
  model?: string,
  protocol?: ProtocolKind,
): SetupTarget {
  const endpoint = resolveEndpoint(provider, model, protocol);
  const { baseUrl, endpointPath, path } = endpoint;
  const url = endpointUrl(baseUrl, endpoint.protocol, endpointPath || path);
  return targetAt(stripVersionPath(baseUrl), endpoint.protocol, url.pathname);
}

/** Splits the endpoint URL so that `baseUrl + endpointPath` is the whole URL. */
export function targetAt(baseUrl: string, protocol: ProtocolKind, path: string): SetupTarget {
  const { origin, pathname } = endpointUrl(baseUrl, protocol, path);
  const base = origin + withoutEndSlashes(new URL(baseUrl).pathname);
  const isBelow = (origin + pathname).startsWith(`${base}/`);
  const root = isBelow ? base : origin;
  const endpointPath = endpointPathForDisplayBase({ baseUrl: origin, path: pathname }, root);
  return { protocol, baseUrl: root, endpointPath };
}

export const offers = (provider: ProviderEntry, protocol: ProtocolKind): boolean =>
  provider.protocols.some((endpoint) => endpoint.protocol === protocol);

/** The displayed base URL has no trailing version, so the path adds it back. */
export function defaultEndpointFor(protocol: ProtocolKind, baseUrl: string): string {
  const hasVersion = /\/v\d[^/]*$/i.test(withoutEndSlashes(baseUrl.trim()));
  return (hasVersion ? '' : '/v1') + endpointSuffixes[protocol];
}

export function catalogProbeForProvider(
  provider: ProviderEntry,
  model: string,
  protocol: ProtocolKind,
): ProtocolProbe {
  const rowOf = (kind: ProtocolKind): ProbeRow => {
    if (!offers(provider, kind)) return initialProbe[kind];
    const { baseUrl, endpointPath } = catalogTargetOf(provider, model, kind);
    return { status: 'catalog', baseUrl, endpoint: endpointPath };
  };
  return {
    anthropic: rowOf('anthropic'),
    'openai-chat': rowOf('openai-chat'),
    'openai-responses': rowOf('openai-responses'),
    selected: protocol,
    guessFallback: false,
  };
}
