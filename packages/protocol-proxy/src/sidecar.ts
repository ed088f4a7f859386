// A loopback server that takes Messages requests and forwards them, translated, to one upstream.
import { createHash, randomUUID, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { maskKeyInText } from '@kivostrell/node-kit/mask-key';
import { estimateInputTokens, isCountTokensPath } from './count-tokens.ts';
import { endpointUrl } from './endpoint-url.ts';
import { ProtocolProxyError } from './error.ts';
import { readOutputLimit } from './output-limit.ts';
import { type ConcreteProtocol, keyHeaders } from './protocols.ts';
import { type Fetch, readErrorMessage } from './request.ts';
import { chatTranslator } from './sidecar/chat-translator.ts';
import { sendError, sendJson, sendTranslated, sendUnchanged } from './sidecar/reply.ts';
import { responsesTranslator } from './sidecar/responses-translator.ts';
import type { MessagesRequest } from './sidecar/translation.ts';

export interface Refusal {
  reqId: string;
  model: string;
  stopReason: string;
}

export interface SidecarOptions {
  /** 0 for any free port. */
  port: number;
  host: string;
  upstreamBaseUrl: string;
  /** Clients must present this key too: every local process and web page can reach the port. */
  upstreamApiKey: string;
  defaultTarget: ConcreteProtocol;
  modelOverride?: string | undefined;
  /** Lowers `max_tokens`, which the client chose for another model than `modelOverride`. */
  maxOutputTokens?: number | undefined;
  endpointPath?: string | undefined;
  onRefusal?(refusal: Refusal): void;
  fetch?: Fetch;
}

export interface SidecarHandle {
  url: string;
  stop(): Promise<void>;
}

const translators = {
  anthropic: undefined,
  'openai-chat': chatTranslator,
  'openai-responses': responsesTranslator,
};

export async function startSidecar(options: SidecarOptions): Promise<SidecarHandle> {
  const { port, host, upstreamApiKey } = options;
  const server = createServer((request, response) => {
    handle(request, response, options).catch((error: Error) => {
      const reason = error.cause instanceof Error ? error.cause.message : error.message;
      sendError(response, 502, maskKeyInText(`The upstream failed: ${reason}`, upstreamApiKey));
    });
  });
  await once(server.listen(port, host), 'listening').catch((cause) => {
    throw new ProtocolProxyError(`The sidecar cannot listen: ${cause.message}`, 'SIDECAR_BIND');
  });
  return {
    url: `http://${host}:${(server.address() as AddressInfo).port}`,
    stop: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

async function handle(request: IncomingMessage, response: ServerResponse, options: SidecarOptions) {
  if (!presentsKey(request, options.upstreamApiKey)) {
    return sendError(response, 401, 'The API key is missing or wrong');
  }
  const [path = ''] = (request.url ?? '').split('?');
  if (request.method !== 'POST' || !(path.endsWith('/messages') || isCountTokensPath(path))) {
    return sendError(response, 404, `There is nothing at ${request.method} ${path}`);
  }
  const body = (await json(request).catch(() => undefined)) as MessagesRequest | undefined;
  if (typeof body?.model !== 'string' || !Array.isArray(body.messages)) {
    return sendError(response, 400, 'The body must be JSON with a model and messages');
  }
  if (isCountTokensPath(path)) {
    return sendJson(response, 200, { input_tokens: estimateInputTokens(body) });
  }
  const { modelOverride, maxOutputTokens = Number.POSITIVE_INFINITY } = options;
  body.model = modelOverride ?? body.model;
  body.max_tokens &&= Math.min(body.max_tokens, maxOutputTokens);
  await forward(body, request, response, options);
}

async function forward(
  body: MessagesRequest,
  request: IncomingMessage,
  response: ServerResponse,
  options: SidecarOptions,
) {
  const { defaultTarget, upstreamApiKey, fetch: send = fetch } = options;
  const url = endpointUrl(options.upstreamBaseUrl, defaultTarget, options.endpointPath);
  const translator = translators[defaultTarget];
  let upstreamBody: object;
  try {
    upstreamBody = translator?.requestOf(body, url) ?? body;
  } catch (error) {
    return sendError(response, 400, (error as Error).message);
  }

  // Stop paying for an answer that nobody reads.
  const clientGone = new AbortController();
  response.on('close', () => clientGone.abort());
  const beta = translator ? undefined : request.headers['anthropic-beta'];
  const upstream = await send(url, {
    method: 'POST',
    headers: {
      'content-type': 'application/json',
      ...keyHeaders(defaultTarget, upstreamApiKey),
      ...(beta && { 'anthropic-beta': String(beta) }),
    },
    body: JSON.stringify(upstreamBody),
    // A redirect would leak the key.
    redirect: 'manual',
    signal: clientGone.signal,
  });
  if (!upstream.ok) {
    const text = await upstream.text();
    // A rate limit is given in tokens too, but says nothing about a single answer.
    const asked = upstream.status === 429 ? undefined : body.max_tokens;
    const limit = asked && readOutputLimit(readErrorMessage(text), asked);
    if (limit) return forward({ ...body, max_tokens: limit }, request, response, options);
    return relayError(response, upstream, text, upstreamApiKey);
  }

  const id = `msg_${randomUUID().replaceAll('-', '')}`;
  const stopReason = translator
    ? await sendTranslated(response, upstream, translator, { ...body, id })
    : await sendUnchanged(response, upstream, body.stream === true);
  if (stopReason === 'refusal') options.onRefusal?.({ reqId: id, model: body.model, stopReason });
}

function relayError(response: ServerResponse, upstream: Response, text: string, apiKey: string) {
  for (const name of ['retry-after', 'retry-after-ms']) {
    const value = upstream.headers.get(name);
    if (value) response.setHeader(name, value);
  }
  const { status } = upstream;
  const message = readErrorMessage(text) || `The upstream answered ${status}`;
  // Mask before truncating, or part of the key could survive.
  sendError(response, status < 400 ? 502 : status, maskKeyInText(message, apiKey).slice(0, 2_000));
}

function presentsKey({ headers }: IncomingMessage, key: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text.trim()).digest();
  const offered = [headers['x-api-key'], /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1]];
  return offered.some(
    (one) => typeof one === 'string' && timingSafeEqual(digest(one), digest(key)),
  );
}
