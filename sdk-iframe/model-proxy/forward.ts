// Forwards one request of an agent to its gateway, with the real key, and relays the answer.
import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { maskKeyInText, maskUrl } from '@kivostrell/node-kit/mask-key';
import { estimateInputTokens, isCountTokensPath } from '@kivostrell/protocol-proxy/count-tokens';
import { keyHeaders } from '@kivostrell/protocol-proxy/protocols';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord } from '../../contracts/records.ts';
import { sanitizeAnthropicProxyBody } from './sanitize-body.ts';

export interface AnthropicProxyTarget {
  token: string;
  baseUrl: string;
  apiKey: string;
  /** For the logs; may be empty. */
  runId: string;
  /** Replaces the model of every request, unless it is empty. */
  model: string;
  /** The app whose session record gets the request sizes; may be empty. */
  appId: string;
}

/** Headers that describe one connection or one encoding of the body, not the message. */
const transportHeaders = ['connection', 'content-length', 'transfer-encoding', 'keep-alive'];
const droppedRequestHeaders = [...transportHeaders, 'host', 'accept-encoding', 'expect', 'upgrade'];
const droppedResponseHeaders = [...transportHeaders, 'content-encoding'];

const log = (line: string) => console.log(`[anthropic-proxy] ${line}`);
const warn = (line: string) => console.warn(`[anthropic-proxy] ${line}`);

/** `path` is what follows the token. `onSize` hears the body's size before the gateway is called. */
export async function forwardAnthropicCompatibleRequest(
  request: Request,
  path: string,
  target: AnthropicProxyTarget,
  onSize: (bytes: number) => void,
): Promise<Response> {
  const run = `runId=${target.runId || '-'}`;
  if (isCountTokensPath(path))
    return handleAnthropicProxyCountTokens(request, `${run} path=${path}`);
  const mask = (text: string) => maskKeyInText(text, target.apiKey);
  const warnFailed = (error: unknown) => {
    const host = URL.parse(target.baseUrl)?.host || '-';
    warn(`request failed ${run} host=${host} error=${mask(maskUrls(messageOf(error)))}`);
  };
  try {
    const { search } = new URL(request.url);
    const url = anthropicProxyTargetUrl(target.baseUrl, path);
    const { body, json } = await getAnthropicProxyRequestBody(request, target);
    const bytes = body?.length ?? 0;
    if (bytes > 0) onSize(bytes);
    const model = `model=${(typeof json.model === 'string' && json.model) || target.model || '-'}`;
    const count = (list: unknown) => (Array.isArray(list) ? list.length : 0);
    log(
      `-> ${run} method=${request.method} url=${maskUrl(url)}${search && '?…'} ${model} bytes=${bytes} messages=${count(json.messages)} tools=${count(json.tools)} stream=${json.stream === true}`,
    );

    const startedAt = Date.now();
    const upstream = await fetchThroughProxy(new URL(url + search), {
      method: request.method,
      headers: [...gatewayHeaders(request.headers, target.apiKey)],
      body,
      signal: request.signal,
    });
    const init = {
      status: upstream.status,
      headers: without(upstream.headers, droppedResponseHeaders),
    };
    const outcome = `${run} status=${upstream.status}`;
    const duration = `durationMs=${Date.now() - startedAt}`;
    if (!upstream.ok) {
      const read = upstream
        .text()
        .catch((error) => `failed to read upstream error body: ${messageOf(error)}`);
      // Gateways may echo the key, which the agent must never see.
      const text = mask(await read);
      warn(
        `<- non-ok ${outcome} ${duration} ${model} body=${text.replace(/\s+/g, ' ').slice(0, 500)}`,
      );
      return new Response(text || null, init);
    }
    log(`<- ok ${outcome} ${duration} contentType=${upstream.headers.get('content-type') ?? '-'}`);
    const onBreak = (error: unknown) => {
      warn(
        `stream failed ${outcome} elapsedMs=${Date.now() - startedAt} error=${messageOf(error)}`,
      );
      warnFailed(error);
    };
    return new Response(upstream.body && watched(upstream.body, onBreak), init);
  } catch (error) {
    warnFailed(error);
    return Response.json({ error: 'Anthropic-compatible proxy request failed' }, { status: 502 });
  }
}

const maskUrls = (text: string) => text.replace(/https?:\/\/\S+/g, maskUrl);

function anthropicProxyTargetUrl(baseUrl: string, path: string): string {
  const endpoint = path || '/v1/messages';
  return baseUrl + (baseUrl.endsWith('/v1') ? endpoint.replace(/^\/v1\//, '/') : endpoint);
}

function gatewayHeaders(received: Headers, apiKey: string): Headers {
  const headers = without(received, droppedRequestHeaders);
  // Gateways differ in which of the two key headers they read.
  const own = { ...keyHeaders('anthropic', apiKey), ...keyHeaders('openai-chat', apiKey) };
  for (const [name, value] of Object.entries(own)) {
    if (name !== 'anthropic-version' || !headers.has(name)) headers.set(name, value);
  }
  return headers;
}

const without = (headers: Headers, names: string[]) =>
  new Headers([...headers].filter(([name]) => !names.includes(name)));

/** The bytes to forward and, for the log, the JSON object that they hold, if any. */
async function getAnthropicProxyRequestBody(
  request: Request,
  { model, token }: AnthropicProxyTarget,
) {
  const raw = Buffer.from(await request.arrayBuffer());
  const asReceived = {
    body: raw.length > 0 ? raw : undefined,
    json: {} as Record<string, unknown>,
  };
  const isJson = /application\/json|\+json/i.test(request.headers.get('content-type') ?? '');
  if (!asReceived.body || !isJson) return asReceived;
  try {
    const json = sanitizeAnthropicProxyBody(JSON.parse(raw.toString()), model, token);
    return { body: Buffer.from(JSON.stringify(json)), json: isRecord(json) ? json : {} };
  } catch (error) {
    warn(`could not parse json body for metadata sanitize: ${messageOf(error)}`);
    return asReceived;
  }
}

async function handleAnthropicProxyCountTokens(request: Request, context: string) {
  let tokens: number;
  try {
    tokens = estimateInputTokens(JSON.parse((await request.text()) || '{}'));
  } catch {
    const error = { type: 'invalid_request_error', message: 'request body is not valid JSON' };
    return Response.json({ error }, { status: 400 });
  }
  log(`count_tokens ${context} tokens=${tokens}`);
  return Response.json({ input_tokens: tokens });
}

/** Passes each chunk on as it arrives. A break is reported, and breaks the agent's connection too. */
function watched(body: ReadableStream<Uint8Array>, onBreak: (error: unknown) => void) {
  const reader = body.getReader();
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { done, value } = await reader.read().catch((error) => {
        onBreak(error);
        throw error;
      });
      if (done) controller.close();
      else controller.enqueue(value);
    },
    cancel: (reason) => reader.cancel(reason),
  });
}
