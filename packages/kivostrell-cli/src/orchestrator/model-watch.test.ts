import type { AgentMessage } from '@kivostrell/coding-agent/messages';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ModelWatch } from './model-watch.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a retry, a long file and a silent model are reported; a running tool is not silence', () => {
  const states: string[] = [];
  const watch = new ModelWatch((event) => {
    if (event.kind === 'model_status') states.push('file' in event ? event.file : event.state);
  });
  const send = (message: object) => watch.onMessage(message as AgentMessage);
  const stream = (event: object) => send({ type: 'stream_event', event });
  const write = (partial_json: string) =>
    stream({ type: 'content_block_delta', delta: { type: 'input_json_delta', partial_json } });

  send({
    type: 'system',
    subtype: 'api_retry',
    attempt: 1,
    max_retries: 3,
    retry_delay_ms: 40_000,
  });
  vi.advanceTimersByTime(60_000);
  write('{"file_path": "code/a');
  write('pp.js", "content": "');
  vi.advanceTimersByTime(2_000);
  write('let a');
  stream({ type: 'content_block_stop' });
  const call = { type: 'tool_use', id: '1', name: 'Bash', input: {} };
  send({ type: 'assistant', message: { content: [call] } });
  vi.advanceTimersByTime(90_000);
  send({ type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: '1' }] } });
  vi.advanceTimersByTime(31_000);
  send({ type: 'result' });
  vi.advanceTimersByTime(90_000);
  expect(states).toEqual(['retrying', 'answering', 'app.js', 'answering', 'silent']);
});
