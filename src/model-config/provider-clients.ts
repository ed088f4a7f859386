// Wrappers for the main process's probe and proxy channels that throw on failure.
import type { DetectionResult } from '@kivostrell/protocol-proxy/detect';
import type { ModelInfo } from '@kivostrell/protocol-proxy/model-list';
import type { NormalizeResult } from '@kivostrell/protocol-proxy/normalize';
import type { ConcreteProtocol, Protocol } from '@kivostrell/protocol-proxy/protocols';
import type {
  TestConnectionConfig,
  TestConnectionResult,
} from '@kivostrell/protocol-proxy/test-connection';
import type {
  Envelope,
  ProbeCheckRequest,
  ProbeCheckResult,
  SidecarRefusalEvent,
  SidecarStartParams,
  SidecarStartResult,
} from '../../contracts/ipc/model-route.ts';
import { desktopAPI } from '../desktop-api.ts';

class CodedError extends Error {
  readonly code: string;

  constructor(message: string, code: string) {
    super(message);
    this.name = new.target.name;
    this.code = code;
  }
}
class ProtocolProxyClientError extends CodedError {}
class ProtocolProbeError extends CodedError {}

export async function probeEndpoint(request: ProbeCheckRequest): Promise<ProbeCheckResult> {
  const check = desktopAPI()?.protocolProbe?.check;
  if (!check) throw new ProtocolProbeError('The probe bridge is not available', 'BRIDGE_MISSING');
  return unwrap(await check(request), ProtocolProbeError);
}

export const normalizeBaseUrl = async (url: string): Promise<NormalizeResult> =>
  unwrap(await proxy('normalizeUrl')(url), ProtocolProxyClientError);

export const detectProtocol = async (
  baseUrl: string,
  apiKey: string,
  { timeoutMs }: { timeoutMs?: number } = {},
): Promise<DetectionResult> =>
  unwrap(await proxy('detectProtocol')({ baseUrl, apiKey, timeoutMs }), ProtocolProxyClientError);

export const fetchModels = async (
  baseUrl: string,
  apiKey: string,
  protocol: ConcreteProtocol,
  { timeoutMs }: { timeoutMs?: number } = {},
): Promise<ModelInfo[]> =>
  unwrap(
    await proxy('fetchModels')({ baseUrl, apiKey, protocol, timeoutMs }),
    ProtocolProxyClientError,
  );

export const testConnection = async (config: TestConnectionConfig): Promise<TestConnectionResult> =>
  unwrap(await proxy('testConnection')(config), ProtocolProxyClientError);

export const guessProtocolByHost = async (baseUrl: string): Promise<Protocol> =>
  unwrap(await proxy('guessProtocol')(baseUrl), ProtocolProxyClientError);

/** Pair every successful start with one `stopSidecar`, or the sidecar runs until the app quits. */
export const startSidecar = async (params: SidecarStartParams): Promise<SidecarStartResult> =>
  unwrap(await proxy('startSidecar')(params), ProtocolProxyClientError);

export const stopSidecar = async (sidecarId: string): Promise<void> =>
  unwrap(await proxy('stopSidecar')({ sidecarId }), ProtocolProxyClientError);

/** The listener hears every sidecar. A refusal is the model's decision: show it, do not retry. */
export const onSidecarRefusal = (listener: (event: SidecarRefusalEvent) => void): (() => void) =>
  desktopAPI()?.protocolProxy?.onRefusal?.(listener) ?? (() => {});

type ProxyApi = NonNullable<NonNullable<ReturnType<typeof desktopAPI>>['protocolProxy']>;

function proxy<Name extends keyof ProxyApi>(name: Name): NonNullable<ProxyApi[Name]> {
  const call = desktopAPI()?.protocolProxy?.[name];
  if (call) return call;
  throw new ProtocolProxyClientError(
    'protocol-proxy bridge not available: desktopAPI has no such family',
    'UNKNOWN',
  );
}

function unwrap<T>(reply: Envelope<T>, Failure: new (message: string, code: string) => Error): T {
  if (reply.ok) return reply.data;
  throw new Failure(reply.error.message, reply.error.code);
}
