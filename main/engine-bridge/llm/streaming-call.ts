// The model call that the main process makes for apps. It always streams, because reasoning models
// behind slow relays can take minutes until their first byte.
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { type ModelError, toHttpError } from '@kivostrell/kivoagent/model/errors';
import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { endpointUrl, protocolOf } from '@kivostrell/kivoagent/model/route';
import { maskKeyInText } from '@kivostrell/node-kit/mask-key';
import { keyHeaders } from '@kivostrell/protocol-proxy/protocols';
import { appendUsageRow, type UsageLedgerInput } from '@kivostrell/usage-ledger';
import type { StartConfig } from '../../../contracts/ipc/engine.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getUserDataDir } from '../../core/paths.ts';
import { AnswerParser } from './answer-parser.ts';
import { type LlmMessage, requestBodyOf } from './request-body.ts';

interface StreamingLlmRequest {
  cfg: StartConfig;
  messages: readonly LlmMessage[];
  maxTokens: number;
  temperature?: number | undefined;
  appId?: string;
  traceId?: string;
  telemetrySource: 'main-ipc' | 'kivoapp-bridge';
  signal?: AbortSignal;
  /** Without it, only warnings are written, to the console. */
  log?(entry: LlmLogEntry): void;
}

interface LlmLogEntry {
  appId: string | undefined;
  traceId: string | undefined;
  source: StreamingLlmRequest['telemetrySource'];
  event: string;
  payload: Record<string, unknown>;
}

type StreamingLlmResult =
  | { ok: true; text: string; tokensUsed: number }
  | { ok: false; error: string; code?: ModelError['code'] | undefined };

export const LLM_TIMING = {
  preStreamMs: 300_000,
  idleMs: 90_000,
  hardCapMs: 3_600_000,
  /** One wait per retry. */
  retryBackoffsMs: [5_000, 15_000],
};
type Timing = typeof LLM_TIMING;

const MAX_OUTPUT_TOKENS = 64_000;
const PROGRESS_STEP_CHARS = 16_384;
const TRANSIENT_HTTP_STATUSES = [502, 503, 504];
const TRANSIENT_ERROR_PATTERN =
  /socket hang up|ECONNRESET|ETIMEDOUT|ENOTFOUND|fetch failed|network error|upstream connect error/i;
const TEMPERATURE_ERROR_PATTERN =
  /(invalid\s+|unsupported.{0,200})temperature|temperature.{0,200}only.{0,200}(allowed|supported)|only.{0,200}(allowed|supported).{0,200}temperature|beta.limitations/i;

/** Models that have refused `temperature` once; that costs one attempt per model, not per call. */
const temperatureLimited = new Set<string>();

class HttpError extends Error {
  readonly status: number;
  readonly code: ModelError['code'];

  constructor({ status, headers }: Response, body: string) {
    const { code, message } = toHttpError(status, headers, body);
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** Never rejects. */
export async function executeStreamingLlmCall(
  request: StreamingLlmRequest,
  timing = LLM_TIMING,
): Promise<StreamingLlmResult> {
  const { cfg } = request;
  const hardCap = AbortSignal.timeout(timing.hardCapMs);
  const signal = AbortSignal.any([hardCap, ...(request.signal ? [request.signal] : [])]);
  const backoffs = [...timing.retryBackoffsMs];
  for (;;) {
    const temperature = temperatureLimited.has(cfg.model) ? undefined : request.temperature;
    try {
      const { text, tokensUsed } = await attempt({ ...request, temperature }, signal, timing);
      return { ok: true, text, tokensUsed };
    } catch (failure) {
      const error = maskKeyInText(describe(failure), cfg.apiKey).slice(0, 1000);
      if (temperature !== undefined && TEMPERATURE_ERROR_PATTERN.test(error)) {
        temperatureLimited.add(cfg.model);
        continue;
      }
      const refusal = failure instanceof HttpError ? failure : undefined;
      const isTransient =
        (refusal && TRANSIENT_HTTP_STATUSES.includes(refusal.status)) ||
        TRANSIENT_ERROR_PATTERN.test(error);
      const backoffMs = isTransient ? backoffs.shift() : undefined;
      warn(request, backoffMs === undefined ? 'llm-complete.failed' : 'llm-complete.retry', error);
      if (backoffMs === undefined) return { ok: false, error, code: refusal?.code };
      await sleep(backoffMs, undefined, { signal }).catch(() => {});
    }
  }
}

async function attempt(request: StreamingLlmRequest, outer: AbortSignal, timing: Timing) {
  const startedAt = Date.now();
  const answer = new AnswerParser();
  const silence = new AbortController();
  const abortAfter = (ms: number, what: string) =>
    setTimeout(() => silence.abort(new Error(`${what} for ${ms / 1000}s`)), ms);
  let timer = abortAfter(timing.preStreamMs, 'The model did not respond');
  let status: UsageLedgerInput['status'] = 'error';
  try {
    const response = await post(request, AbortSignal.any([outer, silence.signal]));
    clearTimeout(timer);
    timer = abortAfter(timing.idleMs, 'The model was silent');
    if (!response.ok) throw new HttpError(response, await response.text());
    let loggedLength = 0;
    for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      timer.refresh();
      answer.push(chunk);
      if (answer.text.length - loggedLength < PROGRESS_STEP_CHARS) continue;
      loggedLength = answer.text.length;
      log(request, 'llm-complete.progress', { bytes: loggedLength, tokensUsed: answer.tokensUsed });
    }
    answer.end();
    if (answer.error) throw new Error(answer.error);
    if (!answer.text) {
      warn(request, 'llm-complete.empty', answer.describeStream());
      throw new Error(answer.explainEmptyAnswer());
    }
    if (answer.isCut) throw new Error('network error: the answer of the model was cut off');
    status = 'success';
    return answer;
  } catch (error) {
    if (request.signal?.aborted) status = 'aborted';
    throw error;
  } finally {
    clearTimeout(timer);
    if (status === 'success' || answer.tokensUsed > 0) {
      recordUsage(request, answer, status, Date.now() - startedAt);
    }
  }
}

function post(request: StreamingLlmRequest, signal: AbortSignal): Promise<Response> {
  const { cfg, messages, temperature } = request;
  const [protocol, url] = [protocolOf(cfg), endpointUrl(cfg)];
  const maxTokens = Math.min(request.maxTokens, MAX_OUTPUT_TOKENS);
  const completion = { model: cfg.model, messages, maxTokens, temperature };
  return fetchThroughProxy(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...keyHeaders(protocol, cfg.apiKey) },
    body: JSON.stringify(requestBodyOf(protocol, url.hostname, completion)),
    signal,
  });
}

function recordUsage(
  { cfg, appId }: StreamingLlmRequest,
  { inputTokens, outputTokens }: AnswerParser,
  status: UsageLedgerInput['status'],
  durationMs: number,
): void {
  appendUsageRow(getUserDataDir(), {
    surface: 'llm-streaming',
    id: randomUUID(),
    appId,
    provider: cfg.provider,
    model: cfg.model,
    inputTokens,
    outputTokens,
    costUsd: null,
    costSource: 'pricing-table',
    durationMs,
    status,
  });
}

/** A connection that breaks mid-stream only says "terminated"; its cause has the reason. */
function describe(failure: unknown): string {
  const cause = failure instanceof TypeError && failure.cause;
  return cause ? `network error: ${messageOf(cause)}` : messageOf(failure);
}

function log(request: StreamingLlmRequest, event: string, payload: Record<string, unknown>): void {
  const { appId, traceId, telemetrySource: source } = request;
  request.log?.({ appId, traceId, source, event, payload });
}

function warn(request: StreamingLlmRequest, event: string, error: string): void {
  if (request.log) log(request, event, { error });
  else console.warn(`[llm-streaming] ${event} for ${request.appId ?? 'the desktop'}: ${error}`);
}
