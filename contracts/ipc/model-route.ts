// The way to a model: which providers there are, what an address speaks, and whether a chat works.
import type { CatalogV1 } from '@kivostrell/model-catalog/types';
import type { DetectionResult } from '@kivostrell/protocol-proxy/detect';
import type { ProtocolProxyErrorCode } from '@kivostrell/protocol-proxy/error';
import type { ModelInfo } from '@kivostrell/protocol-proxy/model-list';
import type { NormalizeResult } from '@kivostrell/protocol-proxy/normalize';
import type { ConcreteProtocol } from '@kivostrell/protocol-proxy/protocols';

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
  /** Absent: only whether anything answers. */
  model?: string | undefined;
  /** For each request of the probe. */
  timeoutMs?: number | undefined;
}

export interface ProbeCheckResult {
  /** Any answer over HTTP, errors too. */
  endpointReachable: boolean;
  /** The chat was answered with status 200. */
  chatWorked: boolean;
  /** That answer holds text of an assistant, in the form of the protocol. */
  hasContentResponse?: boolean;
  status?: number;
  latencyMs: number;
  /** One line for the person, without the key. */
  error?: string;
  /** Only of answers with status 500 and above: others may repeat what was sent. */
  responseSnippet?: string;
}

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

type ProxyReply<T> = Envelope<T, ProtocolProxyErrorCode>;

export interface ModelRouteCalls {
  'catalog:get': () => CatalogV1 | null;
  'catalog:refresh': (options?: { force?: boolean }) => CatalogRefreshResult;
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
}

export interface ModelRoutePushes {
  'catalog:updated': CatalogUpdate;
}
