import type { AgentMessage, AnswerBlock } from '@kivostrell/coding-agent/messages';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type PlannerStreamChunk, runPlanQuery } from './plan-query.ts';

const answer = (...content: AnswerBlock[]): AgentMessage => ({
  type: 'assistant',
  session_id: 's',
  message: { role: 'assistant', model: 'm', content },
});
const text = (value: string) => answer({ type: 'text', text: value });
const thinking = answer({ type: 'thinking', thinking: '…', signature: '' });
const toolUse = answer({ type: 'tool_use', id: 't', name: 'LS', input: {} });
const status = { type: 'system', subtype: 'compact_boundary', session_id: 's' } as const;
const streamed = (type: 'text' | 'thinking', value = '…') =>
  ({
    type: 'stream_event',
    session_id: 's',
    event: {
      type: 'content_block_delta',
      index: 0,
      delta: { type: `${type}_delta`, [type]: value },
    },
  }) as AgentMessage;
const half = '{"capabilityPlan":{"python":{}},';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// A number is a pause. After its last message the agent hangs, and closing it does not help.
test.each<[string, (AgentMessage | number)[], unknown]>([
  ['a plan in two parts', [text(half), text('"steps":["a"]}')], `${half}"steps":["a"]}`],
  ['silence', [text('So far')], ['planner_query_timeout', 'So far']],
  [
    'endless activity',
    [8e4, status, 8e4, status, 8e4, text('late')],
    ['planner_query_timeout', ''],
  ],
  [
    'reasoning that is only streamed',
    [7e4, streamed('thinking'), 7e4, streamed('thinking')],
    ['planner_reasoning_only_timeout', ''],
  ],
  [
    'silence in the middle of a message',
    [streamed('text', 'So '), streamed('text', 'far')],
    ['planner_query_timeout', 'So far'],
  ],
  ['only reasoning', [7e4, thinking, 7e4, status], ['planner_reasoning_only_timeout', '']],
  ['too many tools', [toolUse, toolUse], ['planner_tool_budget', '']],
  ['too many messages', [...'abcd'].map(text), ['planner_message_budget', 'abcd']],
])('a query ends after %s', async (_name, script, expected) => {
  async function* messages() {
    for (const step of script) {
      if (typeof step === 'number') await new Promise((resolve) => setTimeout(resolve, step));
      else yield step;
    }
    await new Promise(() => {});
  }
  const close = vi.fn();
  const settings = { attemptLabel: 'plan', toolBudget: 1, messageBudget: 3, onStream() {} };
  const outcome = runPlanQuery(Object.assign(messages(), { close }), settings).catch((error) => [
    error.message,
    error.partialText,
  ]);
  await vi.runAllTimersAsync();
  expect(await outcome).toEqual(expected);
  expect(close).toHaveBeenCalled();
});

test('text is shown while it is written, and only once', async () => {
  async function* messages() {
    yield* [streamed('text', 'A '), streamed('text', 'plan'), text('A plan'), text('!')];
  }
  const shown: string[] = [];
  const onStream = (chunk: PlannerStreamChunk) => void shown.push(chunk.text);
  const settings = { attemptLabel: 'plan', toolBudget: 1, messageBudget: 3, onStream };
  const query = Object.assign(messages(), { close() {} });
  expect(await runPlanQuery(query, settings)).toBe('A plan!');
  expect(shown).toEqual(['A ', 'A plan', 'A plan!']);
});
