// Builds the messages that a coding agent prints, in the shapes of its line protocol.

export const streamEvent = (event: object) => ({ type: 'stream_event', event });

export const assistantMessage = (...content: object[]) => ({
  type: 'assistant',
  message: { role: 'assistant', content },
});

export const toolResult = (id: string | undefined, content: unknown, isError = false) => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: id, content, is_error: isError }] },
});

/** A streamed text, followed by the complete message that repeats it. */
export const streamedText = (...pieces: string[]): object[] => [
  streamEvent({ type: 'content_block_start', index: 0, content_block: { type: 'text' } }),
  ...pieces.map((text) =>
    streamEvent({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }),
  ),
  streamEvent({ type: 'content_block_stop', index: 0 }),
  assistantMessage({ type: 'text', text: pieces.join('') }),
];

let callCount = 0;

/** A tool call, which keeps running if it is given no result. */
export function toolCall(name: string, input: object, result?: string, isError = false): object[] {
  const id = `call-${++callCount}`;
  const call = assistantMessage({ type: 'tool_use', id, name, input });
  return result === undefined ? [call] : [call, toolResult(id, result, isError)];
}
