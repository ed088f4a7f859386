// Probes a model endpoint: is it reachable, and does a chat request work?
import { toHttpError } from '@kivostrell/kivoagent/model/errors';
import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { maskKeyInText } from '@kivostrell/node-kit/mask-key';
import { hasAssistantContent, sendChatProbe } from '@kivostrell/protocol-proxy/chat-request';
import { endpointUrl } from '@kivostrell/protocol-proxy/endpoint-url';
import { type ConcreteProtocol, concreteProtocols } from '@kivostrell/protocol-proxy/protocols';
import { isTimeout, type ProviderResponse, sendRequest } from '@kivostrell/protocol-proxy/request';
import {
  balanceReason,
  type Envelope,
  invalidKeyReason,
  networkReasons,
  type ProbeCheckRequest,
  type ProbeCheckResult,
} from '../../contracts/ipc/model-route.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isOneOf, isRecord, isText } from '../../contracts/records.ts';
import { handleOrReject } from '../ipc/registry.ts';

const DEFAULT_TIMEOUT_MS = 8000;
const SNIPPET_MAX = 500;

export function registerProtocolProbeIPC(): void {
  handleOrReject('protocol-probe:check', handleProbe);
}

async function handleProbe(request: unknown): Promise<Envelope<ProbeCheckResult>> {
  const problem = validateProbeRequest(request);
  if (problem) return { ok: false, error: { code: 'BAD_INPUT', message: problem } };
  const { apiKey } = request as ProbeCheckRequest;
  try {
    return { ok: true, data: await probe(request as ProbeCheckRequest) };
  } catch (error) {
    const message = maskKeyInText(messageOf(error), apiKey);
    return { ok: false, error: { code: 'UNKNOWN', message } };
  }
}

function validateProbeRequest(request: unknown): string | undefined {
  if (!isRecord(request)) return 'params required';
  if (!isText(request.baseUrl)) return 'baseUrl required';
  if (typeof request.apiKey !== 'string') return 'apiKey required';
  if (isOneOf(concreteProtocols, request.protocol)) return undefined;
  return `unknown protocol: ${request.protocol}`;
}

async function probe(request: ProbeCheckRequest): Promise<ProbeCheckResult> {
  const { baseUrl, protocol, endpointPath, model, apiKey } = request;
  const timeoutMs = request.timeoutMs ?? DEFAULT_TIMEOUT_MS;
  const startedAt = performance.now();
  const done = (result: Omit<ProbeCheckResult, 'latencyMs'>): ProbeCheckResult => ({
    ...result,
    latencyMs: Math.round(performance.now() - startedAt),
  });

  const url = endpointUrl(baseUrl, protocol, endpointPath);
  const reached = await tryReachability(url, timeoutMs);
  if (typeof reached === 'string') {
    return done({
      endpointReachable: false,
      chatWorked: false,
      error: maskKeyInText(reached, apiKey),
    });
  }
  if (!model) return done({ endpointReachable: true, chatWorked: false, status: reached });

  if (!isHeaderText(apiKey)) {
    return done({ endpointReachable: true, chatWorked: false, error: invalidKeyReason });
  }
  let response: ProviderResponse;
  try {
    response = await sendChatProbe(
      url,
      { protocol, model, apiKey },
      { timeoutMs, fetch: fetchThroughProxy },
    );
  } catch (error) {
    const reason = maskKeyInText(humanizeNetworkError(error, timeoutMs), apiKey);
    return done({ endpointReachable: true, chatWorked: false, error: reason });
  }
  return done({ endpointReachable: true, ...evaluateChatResponse(response, protocol, apiKey) });
}

const isHeaderText = (text: string) => /^[\t\x20-\x7e\x80-\xff]*$/.test(text);

/** The HTTP status of any response, or the reason why none came. */
async function tryReachability(url: URL, timeoutMs: number): Promise<number | string> {
  for (const method of ['HEAD', 'OPTIONS']) {
    try {
      return (
        await sendRequest(url, { method }, { timeoutMs, fetch: fetchThroughProxy, maxBytes: 0 })
      ).status;
    } catch (error) {
      // After a timeout, a second method would only time out as well.
      if (isTimeout(error) || method === 'OPTIONS') return humanizeNetworkError(error, timeoutMs);
    }
  }
  return 'no answer';
}

function evaluateChatResponse(
  { status, text, json }: ProviderResponse,
  protocol: ConcreteProtocol,
  apiKey: string,
) {
  if (status === 200) {
    const hasContentResponse = hasAssistantContent(protocol, json);
    const error = 'response missing assistant content for declared protocol';
    return { chatWorked: true, status, hasContentResponse, ...(!hasContentResponse && { error }) };
  }
  // Mask before truncating, or part of the key could survive.
  const snippet = maskKeyInText(text, apiKey).slice(0, SNIPPET_MAX);
  const { code } = toHttpError(status, new Headers(), text);
  return {
    chatWorked: false,
    status,
    error:
      code === 'insufficient_credit'
        ? balanceReason
        : maskKeyInText(humanizeChatStatus(status, json), apiKey),
    ...(status >= 500 && snippet && { responseSnippet: snippet }),
  };
}

/** The user-facing message for a failed chat request. */
function humanizeChatStatus(status: number, body: unknown): string {
  const error = isRecord(body) && isRecord(body.error) ? body.error.message : undefined;
  return isText(error) ? `${status}: ${error}` : `HTTP ${status}`;
}

function humanizeNetworkError(error: unknown, timeoutMs: number): string {
  if (isTimeout(error)) return `timeout after ${timeoutMs}ms`;
  // `fetch` only reports "fetch failed"; the actual reason is in `cause`.
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  const code = isRecord(cause) ? String(cause.code ?? '') : '';
  if (Object.hasOwn(networkReasons, code))
    return networkReasons[code as keyof typeof networkReasons];
  return cause instanceof Error && cause.message ? cause.message : 'no connection';
}
