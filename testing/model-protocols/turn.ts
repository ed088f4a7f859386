// What the scripted model answers, independent of the protocol.

export interface ToolCall {
  name: string;
  input: Record<string, unknown>;
  id?: string;
}

export interface AnswerTurn {
  /** A list gives the exact chunks in which the text streams. */
  text?: string | string[];
  thinking?: string;
  tools?: ToolCall[];
  usage?: { input?: number; output?: number; cached?: number };
  /** The answer was cut off by the output limit, in the middle of its last call if it has any. */
  truncated?: boolean;
  /** The provider's content filter ended the answer. */
  withheld?: boolean;
  /** Streams exactly these `data:` payloads instead, to reproduce a provider's quirks. */
  events?: (object | '[DONE]')[];
  /**
   * How the stream fails after its content: the connection is reset, closes cleanly but too early,
   * stays open and silent, or reports an error. A stalled turn without content sends no headers.
   */
  end?: 'cut' | 'early' | 'stall' | 'error';
  /** The message for `end: 'error'`. */
  error?: string;
}

/** An HTTP error response. `retryAfterMs` becomes the headers that providers send. */
interface RefusalTurn {
  status: number;
  error?: string;
  /** Replaces the protocol's usual error body. */
  body?: object;
  retryAfterMs?: number;
}

/** A proxy or gateway responds with an HTML page. */
interface PageTurn {
  page: string;
  status?: number;
}

export type ModelTurn = AnswerTurn | RefusalTurn | PageTurn;

/** Encodes a turn in one protocol. */
export interface ProtocolWriter {
  /** The events of a streamed answer, one block of lines each, without the blank line. */
  streamed(turn: AnswerTurn, model: string): string[];
  /** The event of an error in the middle of a stream. */
  brokenOff(message: string): string;
  whole(turn: AnswerTurn, model: string): object;
  refusal(status: number, message: string): object;
}

export const textOf = (turn: AnswerTurn) =>
  Array.isArray(turn.text) ? turn.text.join('') : (turn.text ?? '');

export const callIdOf = (call: ToolCall, index: number) => call.id ?? `call_${index}_${call.name}`;

/** The part of a call's arguments that is sent. */
export function argumentsOf(turn: AnswerTurn, call: ToolCall): string {
  const json = JSON.stringify(call.input);
  const isCut = turn.truncated && call === turn.tools?.at(-1);
  return isCut ? json.slice(0, json.length / 2) : json;
}

/** Cuts a text into deltas of one to seven UTF-16 units, so that emoji get split too. */
export function piecesOf(text: string | string[] | undefined): string[] {
  if (Array.isArray(text)) return text;
  const pieces: string[] = [];
  for (let at = 0, step = 1; at < (text?.length ?? 0); at += step, step = (step % 7) + 1) {
    pieces.push((text ?? '').slice(at, at + step));
  }
  return pieces;
}

export const usageOf = (turn: AnswerTurn) => ({
  input: turn.usage?.input ?? 100,
  output: turn.usage?.output ?? Math.ceil(textOf(turn).length / 4) + 1,
  cached: turn.usage?.cached ?? 0,
});

export const errorTypeOf = (status: number) =>
  ({ 401: 'authentication_error', 403: 'permission_error', 429: 'rate_limit_error' })[status] ??
  (status >= 500 ? 'api_error' : 'invalid_request_error');
