// A scripted model provider: an HTTP server for the three protocols that we support.
// By hand: node testing/model-server.ts script.json [port]
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { anthropic } from './model-protocols/anthropic.ts';
import { openaiChat } from './model-protocols/openai-chat.ts';
import { openaiResponses } from './model-protocols/openai-responses.ts';
import type { AnswerTurn, ModelTurn } from './model-protocols/turn.ts';

export type { ModelTurn } from './model-protocols/turn.ts';

const writers = {
  anthropic,
  'openai-chat': openaiChat,
  'openai-responses': openaiResponses,
};
export type ModelProtocol = keyof typeof writers;

export interface ModelRequest {
  protocol: ModelProtocol;
  path: string;
  headers: IncomingMessage['headers'];
  // biome-ignore lint/suspicious/noExplicitAny: tests look into bodies of three protocols
  body: any;
  /** Settles when the client has disconnected or the response is complete. */
  closed: Promise<void>;
}

export interface ModelScript {
  /** One turn for each request, in order; a function decides from the request. */
  turns: ModelTurn[] | ((request: ModelRequest, index: number) => ModelTurn | Promise<ModelTurn>);
  /** What `GET …/models` lists. */
  models?: string[];
  /** Any other key is refused with 401. */
  apiKey?: string;
  /**
   * `awkward` (the default) cuts the stream inside characters, sends several events at once and ends
   * every second answer's lines with CR LF. `events` writes one event at a time.
   */
  slices?: 'awkward' | 'events';
}

export interface ModelServer {
  /** The base address: the protocols' own paths follow `/v1`. */
  url: string;
  requests: ModelRequest[];
  close(): Promise<void>;
}

export async function startModelServer(script: ModelScript, port = 0): Promise<ModelServer> {
  const requests: ModelRequest[] = [];
  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      if (!response.headersSent) response.writeHead(500);
      response.end(String(error));
    });
  });
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  const address = server.address() as AddressInfo;

  return {
    url: `http://127.0.0.1:${address.port}/v1`,
    requests,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const path = new URL(request.url ?? '/', 'http://server').pathname;
    const protocol = protocolOf(path);
    const key = request.headers['x-api-key'] ?? request.headers.authorization?.split(' ')[1];
    if (script.apiKey && key !== script.apiKey) {
      const refusal = writers[protocol ?? 'openai-chat'].refusal(401, 'invalid api key');
      return sendJson(response, 401, refusal);
    }
    if (request.method === 'GET' && path.endsWith('/models')) {
      return sendJson(response, 200, listOf(script.models ?? ['scripted-model']));
    }
    if (request.method !== 'POST' || !protocol) {
      return sendJson(response, 404, openaiChat.refusal(404, `nothing at ${path}`));
    }

    const body = JSON.parse(await readText(request));
    const closed = new Promise<void>((resolve) => response.once('close', resolve));
    const asked: ModelRequest = { protocol, path, headers: request.headers, body, closed };
    const index = requests.push(asked) - 1;
    const turn = Array.isArray(script.turns)
      ? script.turns[index]
      : await script.turns(asked, index);
    const writer = writers[protocol];

    if (!turn) {
      return sendJson(response, 400, writer.refusal(400, `no turn for request ${index + 1}`));
    }
    if ('page' in turn) {
      response.writeHead(turn.status ?? 200, { 'content-type': 'text/html' });
      return response.end(turn.page);
    }
    if ('status' in turn) {
      const refusal = writer.refusal(turn.status, turn.error ?? `refused with ${turn.status}`);
      return sendJson(response, turn.status, turn.body ?? refusal, waitHeaders(turn.retryAfterMs));
    }
    if (turn.end === 'stall' && !turn.text && !turn.thinking && !turn.tools) return;
    if (!body.stream) return sendJson(response, 200, writer.whole(turn, body.model));

    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const events =
      turn.events?.map((data) => `data: ${data === '[DONE]' ? data : JSON.stringify(data)}`) ??
      writer.streamed(turn, body.model);
    if (turn.end === 'error') events.push(writer.brokenOff(turn.error ?? 'the model broke off'));
    const lineEnd = index % 2 === 1 && script.slices !== 'events' ? '\r\n' : '\n';
    await stream(response, events, lineEnd, turn);
  }

  async function stream(
    response: ServerResponse,
    events: string[],
    lineEnd: string,
    turn: AnswerTurn,
  ) {
    const lines = events.map((event) => `${event}\n\n`.replaceAll('\n', lineEnd));
    const slices = script.slices === 'events' ? lines : awkwardSlices(Buffer.from(lines.join('')));
    for (const slice of slices) {
      if (response.destroyed) return;
      if (!response.write(slice)) await onceDrained(response);
      // Pauses make the slices arrive separately; they are limited to keep tests fast.
      else if (script.slices !== 'events' && slices.length < 500) await wait(0);
    }
    if (turn.end === 'stall') return;
    if (turn.end === 'cut') response.destroy();
    else response.end();
  }
}

/** Slices of 1, 2, 3, 5, 8 … 610 bytes and again from the start. */
function awkwardSlices(bytes: Buffer): Buffer[] {
  const slices: Buffer[] = [];
  for (let at = 0, size = 1, next = 2; at < bytes.length; ) {
    slices.push(bytes.subarray(at, at + size));
    at += size;
    [size, next] = size < 600 ? [next, size + next] : [1, 2];
  }
  return slices;
}

const onceDrained = (response: ServerResponse) =>
  new Promise<void>((resolve) => {
    const settle = () => {
      response.off('drain', settle).off('close', settle);
      resolve();
    };
    response.once('drain', settle).once('close', settle);
  });

function protocolOf(path: string): ModelProtocol | undefined {
  if (path.endsWith('/messages')) return 'anthropic';
  if (path.endsWith('/chat/completions')) return 'openai-chat';
  if (path.endsWith('/responses')) return 'openai-responses';
  return undefined;
}

function waitHeaders(retryAfterMs: number | undefined): Record<string, string> {
  if (retryAfterMs === undefined) return {};
  // Only whole seconds fit the standard header.
  return retryAfterMs % 1000 === 0
    ? { 'retry-after': String(retryAfterMs / 1000) }
    : { 'retry-after-ms': String(retryAfterMs) };
}

const listOf = (models: string[]) => ({
  object: 'list',
  data: models.map((id) => ({ id, object: 'model', type: 'model', display_name: id, created: 1 })),
  has_more: false,
});

function sendJson(
  response: ServerResponse,
  status: number,
  value: object,
  headers: Record<string, string> = {},
) {
  response.writeHead(status, { 'content-type': 'application/json', ...headers });
  response.end(JSON.stringify(value));
}

if (import.meta.main) {
  const [file, port] = process.argv.slice(2);
  if (!file) {
    console.error('usage: node testing/model-server.ts script.json [port]');
    process.exit(1);
  }
  const script = JSON.parse(readFileSync(file, 'utf8'));
  const server = await startModelServer(
    Array.isArray(script) ? { turns: script } : script,
    Number(port ?? 0),
  );
  console.log(`The scripted model listens at ${server.url}`);
}
