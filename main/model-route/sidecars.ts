// The running sidecars, shared by identity and counted by reference.
import { createHash } from 'node:crypto';
import { getEffectiveMaxTokens, isKnownModel } from '@kivostrell/kivoagent/model/catalog';
import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { maskUrl } from '@kivostrell/node-kit/mask-key';
import { ProtocolProxyError } from '@kivostrell/protocol-proxy/error';
import { normalizeBaseUrl } from '@kivostrell/protocol-proxy/normalize';
import { concreteProtocols } from '@kivostrell/protocol-proxy/protocols';
import { type SidecarHandle, startSidecar } from '@kivostrell/protocol-proxy/sidecar';
import type {
  SidecarRefusalEvent,
  SidecarStartParams,
  SidecarStartResult,
} from '../../contracts/ipc/model-route.ts';
import { isOneOf, isRecord } from '../../contracts/records.ts';

const SIDECAR_IDLE_TTL_MS = 60_000;
const maxOptionLength = 256;

interface SidecarEntry {
  /** Stored while still pending, so that a second start shares it and quitting reaches it. */
  handle: Promise<SidecarHandle>;
  refCount: number;
  idleTimer?: NodeJS.Timeout;
}

export class Sidecars {
  readonly #entries = new Map<string, SidecarEntry>();
  readonly #onRefusal: (event: SidecarRefusalEvent) => void;

  constructor(onRefusal: (event: SidecarRefusalEvent) => void) {
    this.#onRefusal = onRefusal;
  }

  async start(request: unknown): Promise<SidecarStartResult> {
    const params = validateStartParams(request);
    const sidecarId = computeSidecarId(params);
    const running = this.#entries.get(sidecarId);
    if (running) {
      const refCount = ++running.refCount;
      clearTimeout(running.idleTimer);
      const { url } = await running.handle;
      log(`reused id=${sidecarId} refCount=${refCount} url=${url}`);
      return { sidecarId, url };
    }
    const handle = this.#listen(sidecarId, params);
    this.#entries.set(sidecarId, { handle, refCount: 1 });
    const { url } = await handle.catch((error) => {
      this.#entries.delete(sidecarId);
      throw error;
    });
    log(`started id=${sidecarId} url=${url} ${describe(params)}`);
    return { sidecarId, url };
  }

  release(sidecarId: string): void {
    const entry = this.#entries.get(sidecarId);
    if (!entry) return;
    entry.refCount = Math.max(0, entry.refCount - 1);
    log(`release id=${sidecarId} refCount=${entry.refCount}`);
    if (entry.refCount > 0) return;
    clearTimeout(entry.idleTimer);
    entry.idleTimer = setTimeout(async () => {
      await this.#stop(sidecarId, entry, 'stop failed');
      log(`idle-disposed id=${sidecarId}`);
    }, SIDECAR_IDLE_TTL_MS);
  }

  dispose(): void {
    for (const [id, entry] of this.#entries) void this.#stop(id, entry, 'stop on quit failed');
  }

  #listen(sidecarId: string, { target, ...route }: SidecarStartParams): Promise<SidecarHandle> {
    const { modelOverride: model = '', upstreamBaseUrl } = route;
    return startSidecar({
      ...route,
      port: 0,
      host: '127.0.0.1',
      defaultTarget: target,
      ...(isKnownModel(model) && {
        maxOutputTokens: getEffectiveMaxTokens(model, upstreamBaseUrl),
      }),
      fetch: fetchThroughProxy,
      onRefusal: (refusal) => this.#onRefusal({ ...refusal, sidecarId }),
    });
  }

  async #stop(sidecarId: string, entry: SidecarEntry, failure: string): Promise<void> {
    clearTimeout(entry.idleTimer);
    this.#entries.delete(sidecarId);
    try {
      await (await entry.handle).stop();
    } catch (error) {
      console.warn(`[protocol-proxy] sidecar ${failure} id=${sidecarId}:`, error);
    }
  }
}

const log = (text: string) => console.log(`[protocol-proxy] sidecar ${text}`);

function describe({ target, upstreamBaseUrl, modelOverride, endpointPath }: SidecarStartParams) {
  return [
    `target=${target} upstream=${maskUrl(upstreamBaseUrl)}`,
    ...(modelOverride ? [`modelOverride=${modelOverride}`] : []),
    ...(endpointPath ? [`endpointPath=${maskUrl(endpointPath)}`] : []),
  ].join(' ');
}

/** Reveals nothing of the key, so it may be logged. */
function computeSidecarId(params: SidecarStartParams): string {
  const { target, upstreamBaseUrl, upstreamApiKey, modelOverride, endpointPath } = params;
  const identity = [
    target,
    canonicalOf(upstreamBaseUrl),
    upstreamApiKey,
    modelOverride ?? null,
    endpointPath ?? null,
  ];
  return createHash('sha256').update(JSON.stringify(identity)).digest('hex').slice(0, 16);
}

function canonicalOf(baseUrl: string): string {
  try {
    return normalizeBaseUrl(baseUrl).canonical;
  } catch {
    return baseUrl;
  }
}

function validateStartParams(params: unknown): SidecarStartParams {
  if (!isRecord(params)) throw invalid('missing params object');
  const { upstreamBaseUrl, upstreamApiKey, target } = params;
  if (!isFilled(upstreamBaseUrl)) throw invalid('upstreamBaseUrl required');
  if (!isFilled(upstreamApiKey)) throw invalid('upstreamApiKey required');
  if (!isOneOf(concreteProtocols, target)) throw invalid(`invalid target '${target}'`);
  const modelOverride = optionalText('modelOverride', params.modelOverride);
  const endpointPath = optionalText('endpointPath', params.endpointPath);
  return { upstreamBaseUrl, upstreamApiKey, target, modelOverride, endpointPath };
}

function optionalText(name: string, value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isFilled(value)) throw invalid(`${name} must be non-empty string`);
  if (value.length > maxOptionLength) throw invalid(`${name} too long (>${maxOptionLength} chars)`);
  return value;
}

const isFilled = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';

const invalid = (reason: string) =>
  new ProtocolProxyError(`start-sidecar: ${reason}`, 'SIDECAR_BIND');
