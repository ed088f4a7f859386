// Model routes: the provider catalog, protocol detection and the chat probe.
import type { CatalogV1, ProviderEntry } from '@kivostrell/model-catalog/types';
import type { DetectionResult } from '@kivostrell/protocol-proxy/detect';
import type { ProtocolProxyErrorCode } from '@kivostrell/protocol-proxy/error';
import type { ModelInfo } from '@kivostrell/protocol-proxy/model-list';
import type { NormalizeResult } from '@kivostrell/protocol-proxy/normalize';
import type { ConcreteProtocol, Protocol } from '@kivostrell/protocol-proxy/protocols';
import type { Refusal } from '@kivostrell/protocol-proxy/sidecar';
import type {
  TestConnectionConfig,
  TestConnectionResult,
} from '@kivostrell/protocol-proxy/test-connection';
import { call, on } from './rows.ts';

/** Replies of this family carry a code beside the message of a failure. */
export type Envelope<T, Code extends string = string> =
  { ok: true; data: T } | { ok: false; error: { code: Code; message: string } };

export interface ProbeCheckRequest {
  baseUrl: string;
  /** May be empty. Goes only with the chat request. */
  apiKey: string;
  protocol: ConcreteProtocol;
  /** Absent: the protocol's own path below a base address that ends in its version. */
  endpointPath?: string | undefined;
  /** When absent, the probe only checks that the host is reachable. */
  model?: string | undefined;
  /** For each request of the probe. */
  timeoutMs?: number | undefined;
}

export interface ProbeCheckResult {
  /** True for any HTTP response, including errors. */
  endpointReachable: boolean;
  /** The chat was answered with status 200. */
  chatWorked: boolean;
  /** The response holds assistant text in the protocol's format. */
  hasContentResponse?: boolean;
  status?: number;
  latencyMs: number;
  /** One line for the user, without the key. */
  error?: string;
  /** Only for responses with status 500 and above: others may echo the request. */
  responseSnippet?: string;
}

/** The system error code when no response came. The shell translates it. */
export const networkReasons = {
  ENOTFOUND: 'the host name does not exist',
  EAI_AGAIN: 'the host name could not be looked up; check the network',
  ECONNREFUSED: 'nothing listens at this address',
  ECONNRESET: 'the connection was closed',
  EHOSTUNREACH: 'the host cannot be reached',
  ENETUNREACH: 'the network cannot be reached',
} as const;

/** For a key that cannot be sent, such as one pasted with full-width letters. */
export const invalidKeyReason = 'the API key contains characters that no key can have';

/** The normalized message for an insufficient balance, whatever the provider's wording. */
export const balanceReason = '接口余额不足，请先在服务商处充值后再试。';

export interface CatalogRefreshResult {
  ok: boolean;
  /** `updated`, `unchanged` or `fresh`. */
  status?: string;
  error?: { code: string; message: string };
}

export interface CatalogUpdate {
  catalog: CatalogV1;
  source: 'cloud' | 'bundle';
}

export interface SidecarStartParams {
  upstreamBaseUrl: string;
  /** The sidecar's clients must present this key too. */
  upstreamApiKey: string;
  target: ConcreteProtocol;
  modelOverride?: string | undefined;
  endpointPath?: string | undefined;
}

export interface SidecarStartResult {
  sidecarId: string;
  /** A loopback base URL that speaks the `anthropic` protocol. */
  url: string;
}

export interface SidecarRefusalEvent extends Refusal {
  sidecarId: string;
}

export type CreateRunnerConfigRequest = Partial<
  Record<'providerId' | 'modelId' | 'baseUrl' | 'apiKey' | 'protocol', string | undefined>
>;

/** The request, completed from the catalog and without its key. */
export interface CreateRunnerConfig extends Omit<CreateRunnerConfigRequest, 'apiKey'> {
  ok: true;
  apiKeySource: 'provided' | 'missing';
}

type ProxyReply<T> = Envelope<T, ProtocolProxyErrorCode>;

export interface ModelRouteCalls {
  'catalog:get': () => CatalogV1 | null;
  'catalog:refresh': (options?: { force?: boolean }) => CatalogRefreshResult;
  'model-service:get-catalog': () => Envelope<{
    catalog: CatalogV1 | null;
    providerCount: number;
    dataVersion: number | null;
  }>;
  'model-service:detect-provider': (
    request?: Pick<CreateRunnerConfigRequest, 'baseUrl' | 'apiKey'>,
  ) => Envelope<Record<'byBaseUrl' | 'byApiKey', ProviderEntry | null>>;
  'model-service:create-runner-config': (
    request?: CreateRunnerConfigRequest,
  ) => Envelope<CreateRunnerConfig>;
  'protocol-probe:check': (request: ProbeCheckRequest) => Envelope<ProbeCheckResult>;
  'protocol-proxy:normalize-url': (url: string) => ProxyReply<NormalizeResult>;
  'protocol-proxy:detect-protocol': (request: {
    baseUrl: string;
    apiKey: string;
    timeoutMs?: number | undefined;
  }) => ProxyReply<DetectionResult>;
  'protocol-proxy:fetch-models': (request: {
    baseUrl: string;
    apiKey: string;
    protocol: ConcreteProtocol;
    timeoutMs?: number | undefined;
  }) => ProxyReply<ModelInfo[]>;
  'protocol-proxy:test-connection': (
    config: TestConnectionConfig,
  ) => ProxyReply<TestConnectionResult>;
  'protocol-proxy:guess-protocol': (baseUrl: string) => ProxyReply<Protocol>;
  'protocol-proxy:start-sidecar': (params: SidecarStartParams) => ProxyReply<SidecarStartResult>;
  'protocol-proxy:stop-sidecar': (request: { sidecarId: string }) => ProxyReply<void>;
}

export interface ModelRoutePushes {
  'catalog:updated': CatalogUpdate;
  'protocol-proxy:refusal': SidecarRefusalEvent;
}

declare module './index.ts' {
  interface Calls extends ModelRouteCalls {}
  interface Pushes extends ModelRoutePushes {}
}

export const modelRouteApi = {
  catalog: {
    get: call('catalog:get'),
    refresh: call('catalog:refresh'),
    onUpdate: on('catalog:updated', 'log'),
  },
  modelService: {
    getCatalog: call('model-service:get-catalog'),
    detectProvider: call('model-service:detect-provider'),
    createRunnerConfig: call('model-service:create-runner-config'),
  },
  protocolProbe: { check: call('protocol-probe:check') },
  protocolProxy: {
    normalizeUrl: call('protocol-proxy:normalize-url'),
    detectProtocol: call('protocol-proxy:detect-protocol'),
    fetchModels: call('protocol-proxy:fetch-models'),
    testConnection: call('protocol-proxy:test-connection'),
    guessProtocol: call('protocol-proxy:guess-protocol'),
    startSidecar: call('protocol-proxy:start-sidecar'),
    stopSidecar: call('protocol-proxy:stop-sidecar'),
    onRefusal: on('protocol-proxy:refusal', 'ignore'),
  },
};
