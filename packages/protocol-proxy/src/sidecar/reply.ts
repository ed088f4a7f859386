// Writes the sidecar's responses in the Messages protocol.
import type { ServerResponse } from 'node:http';
import { createParser } from 'eventsource-parser';
import { BlockWriter } from '../content-blocks.ts';
import { ProtocolProxyError } from '../error.ts';
import type { Answer, MessagesRequest, Translator, Usage } from './translation.ts';

const streamHeaders = { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' };

const errorTypes: Record<number, string> = {
  401: 'authentication_error',
  402: 'billing_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

export function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

/** Once a stream has begun, the error is its last event. */
export function sendError(response: ServerResponse, status: number, message: string): void {
  const type = errorTypes[status] ?? (status < 500 ? 'invalid_request_error' : 'api_error');
  const body = { type: 'error', error: { type, message } };
  if (response.headersSent) response.end(frameOf(body));
  else sendJson(response, status, body);
}

const frameOf = (event: { type: string }) =>
  `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;

/** Translates the upstream's stream, event by event if the client streams. Returns the stop reason. */
export async function sendTranslated(
  response: ServerResponse,
  upstream: Response,
  translator: Translator,
  { id, model, stream }: MessagesRequest & { id: string },
): Promise<string> {
  const emit = <Event extends { type: string }>(event: Event) => {
    if (stream) response.write(frameOf(event));
  };
  const start = { id, type: 'message', role: 'assistant', model, stop_sequence: null };
  if (stream) response.writeHead(200, streamHeaders);
  emit({
    type: 'message_start',
    message: { ...start, content: [], stop_reason: null, usage: usageOf() },
  });

  const blocks = new BlockWriter(emit);
  const answer: Answer = { write: (piece) => blocks.write(piece) };
  const read = translator.readerFor(answer);
  const parser = createParser({ onEvent: ({ data }) => read(data) });
  for await (const text of textChunksOf(upstream)) parser.feed(text);
  // The last event may lack its blank line.
  parser.feed('\n\n');
  if (!answer.stopReason) {
    throw new ProtocolProxyError('The answer of the upstream was cut off', 'STREAMING_PARSE');
  }

  const content = blocks.end();
  const hasCalls = content.some((block) => block.type === 'tool_use');
  const stop_reason = answer.stopReason === 'end_turn' && hasCalls ? 'tool_use' : answer.stopReason;
  const usage = usageOf(answer.usage);
  emit({ type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage });
  emit({ type: 'message_stop' });
  if (stream) response.end();
  else sendJson(response, 200, { ...start, content, stop_reason, usage });
  return stop_reason;
}

/** Relays an answer that is in the Messages protocol already. Returns the stop reason. */
export async function sendUnchanged(
  response: ServerResponse,
  upstream: Response,
  isStream: boolean,
) {
  if (!isStream) {
    const message = (await upstream.json()) as { stop_reason?: string };
    sendJson(response, 200, message);
    return message.stop_reason;
  }
  let stopReason: string | undefined;
  const parser = createParser({
    onEvent({ event, data }) {
      if (event === 'message_delta') stopReason = /"stop_reason":\s*"(\w+)"/.exec(data)?.[1];
      // Whole events only, so that an error event can follow a break at any point.
      response.write(
        `${event ? `event: ${event}\n` : ''}data: ${data.replaceAll('\n', '\ndata: ')}\n\n`,
      );
    },
  });
  response.writeHead(200, streamHeaders);
  for await (const text of textChunksOf(upstream)) parser.feed(text);
  parser.feed('\n\n');
  response.end();
  return stopReason;
}

const textChunksOf = ({ body }: Response) => body?.pipeThrough(new TextDecoderStream()) ?? [];

const usageOf = ({ input, cached, output }: Usage = { input: 0, cached: 0, output: 0 }) => ({
  input_tokens: Math.max(0, input - cached),
  cache_read_input_tokens: cached,
  cache_creation_input_tokens: 0,
  output_tokens: output,
});
