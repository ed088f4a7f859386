// The catalog of model providers, as stored in the bundled file, the cache and the catalog service.
import { type ConcreteProtocol, concreteProtocols } from '@kivostrell/protocol-proxy/protocols';

export const protocolKinds = concreteProtocols;
export type ProtocolKind = ConcreteProtocol;

export interface CatalogV1 {
  /** Another major version is refused. */
  schema_version: string;
  /** Increases with every publication. */
  data_version: number;
  generated_at: string;
  /** In the order in which they are shown. */
  providers: readonly ProviderEntry[];
  /** Applies to the model list of every provider. */
  globalModelFilter?: ModelFilter | undefined;
}

export interface ProviderEntry {
  id: string;
  name: string;
  label: { en: string; zh?: string | undefined };
  /** Shown when the logo is missing. */
  shortName: string;
  /** The background colour of the short name, as `#RRGGBB`. */
  color: string;
  region: 'global' | 'china';
  /** The page where users get an API key. */
  dashboardUrl: string;
  logo?: { file: string; url: string } | undefined;
  matchers: {
    /** API hosts; they identify the provider. */
    hosts: readonly string[];
    /** Domains of its other sites: documentation, console. */
    domains?: readonly string[] | undefined;
    /** Prefixes that unambiguously identify this provider's keys. */
    keyPrefixes?: readonly string[] | undefined;
  };
  modelsUrl?: string | undefined;
  protocols: readonly Endpoint[];
  models: readonly CatalogModel[];
  ui: {
    showInOnboarding: boolean;
    legacyId?: string | undefined;
    orderHint?: number | undefined;
  };
  modelFilter?: ModelFilter | undefined;
  /** Use the catalog's model list and never fetch one from the provider. */
  disableDynamicModels?: boolean | undefined;
  /** The login endpoint of the official account service. */
  loginEndpoint?: string | undefined;
}

export interface Endpoint {
  protocol: ProtocolKind;
  baseUrl: string;
  /** The chat endpoint's path, from the host's root or relative to `baseUrl`. */
  path: string;
  /** The chat endpoint's path relative to `baseUrl`; takes precedence over `path`. */
  endpointPath?: string | undefined;
  modelsUrl?: string | undefined;
  isDefault?: boolean | undefined;
}

export interface CatalogModel {
  id: string;
  supportedProtocols: readonly ProtocolKind[];
  defaultProtocol: ProtocolKind;
  /** Where this model is served, if not at the provider's endpoints. */
  endpoints?: readonly Endpoint[] | undefined;
}

/** Regular expressions that are searched for anywhere in a model's id. */
export interface ModelFilter {
  allow?: readonly string[] | undefined;
  deny?: readonly string[] | undefined;
}
