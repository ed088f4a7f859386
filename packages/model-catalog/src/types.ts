// The catalog of model providers, as the shipped file, the cache and the makers' service carry it.
import { type ConcreteProtocol, concreteProtocols } from '@kivostrell/protocol-proxy/protocols';

export const protocolKinds = concreteProtocols;
export type ProtocolKind = ConcreteProtocol;

export interface CatalogV1 {
  /** Another major version is refused. */
  schema_version: string;
  /** Higher for every newer publication. */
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
  /** Stands in for a logo that is missing. */
  shortName: string;
  /** `#RRGGBB`, the ground of the short name. */
  color: string;
  region: 'global' | 'china';
  /** Where people get their key. */
  dashboardUrl: string;
  logo?: { file: string; url: string } | undefined;
  matchers: {
    /** API hosts; they identify the provider. */
    hosts: readonly string[];
    /** Domains of its other sites: documentation, console. */
    domains?: readonly string[] | undefined;
    /** How its keys begin, where that is unmistakable. */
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
  /** The catalog's models are the list; the provider is never asked. */
  disableDynamicModels?: boolean | undefined;
  /** Of the makers' own account service. */
  loginEndpoint?: string | undefined;
}

export interface Endpoint {
  protocol: ProtocolKind;
  baseUrl: string;
  /** Of the chat endpoint, from the host's root or below `baseUrl`. */
  path: string;
  /** Of the chat endpoint below `baseUrl`; comes before `path`. */
  endpointPath?: string | undefined;
  modelsUrl?: string | undefined;
  isDefault?: boolean | undefined;
}

export interface CatalogModel {
  id: string;
  supportedProtocols: readonly ProtocolKind[];
  defaultProtocol: ProtocolKind;
}

/** Regular expressions that are searched for anywhere in a model's id. */
export interface ModelFilter {
  allow?: readonly string[] | undefined;
  deny?: readonly string[] | undefined;
}
