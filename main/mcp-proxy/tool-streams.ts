// The streamed form of a tool call. Tools answer in one piece, so a stream is one chunk and its end.
import type {
  ToolCallError,
  ToolCallOutcome,
  ToolCallResult,
  ToolCallStreamChunk,
  ToolCallStreamEnd,
} from '../../contracts/ipc/app-tools.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { Caller } from '../ipc/registry.ts';
import { desktopFailure } from './errors.ts';

/** Each stream's cancel function. Ids are per frame, so no frame can reach another's streams. */
const inflightStreams = new Map<string, () => void>();

const streamKey = ({ frameId }: Caller, id: string) => `${frameId}:${id}`;

/** Returns the acknowledgement. `call` gets a signal that aborts when nobody listens any more. */
export function startStream(
  caller: Caller,
  id: string,
  call: (signal: AbortSignal) => Promise<ToolCallResult>,
): ToolCallOutcome {
  const key = streamKey(caller, id);
  if (inflightStreams.has(key)) return desktopFailure('E_PARAM', `duplicate stream id: ${id}`);

  const settled = new AbortController();
  const { signal } = settled;
  const end = (error?: ToolCallError) => {
    if (signal.aborted) return;
    const message: ToolCallStreamEnd = { v: 1, id, channel: 'tool:call:stream:end', done: true };
    caller.send(`mcp:tool:stream:end:${id}`, error ? { ...message, error } : message);
    settled.abort();
  };
  const finish = (outcome: ToolCallResult) => {
    if (!outcome.ok) return end(outcome.error);
    const data = outcome.result;
    const chunk: ToolCallStreamChunk = { v: 1, id, channel: 'tool:call:stream', seq: 0, data };
    if (!signal.aborted) caller.send(`mcp:tool:stream:${id}`, chunk);
    end();
  };

  inflightStreams.set(key, () => finish(desktopFailure('E_ABORTED', 'stream aborted by client')));
  signal.addEventListener('abort', () => inflightStreams.delete(key));
  const stopWatching = caller.onGone(() => settled.abort());
  signal.addEventListener('abort', stopWatching);
  call(signal)
    .then(finish)
    .catch((error) => finish(desktopFailure('E_HANDLER_THROW', messageOf(error))));
  return { ok: true, streaming: true };
}

export function abortStream(caller: Caller, id: unknown): void {
  const cancel = typeof id === 'string' && inflightStreams.get(streamKey(caller, id));
  if (cancel) cancel();
  else console.log(`[kivoagent-channel][stream] abort not inflight (sender=${caller.frameId})`);
}
