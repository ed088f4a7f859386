import { expect, test } from 'vitest';
import {
  assistantMessage,
  streamEvent,
  streamedText,
  toolCall,
  toolResult,
} from '../../../../testing/transcript/agent-messages.ts';
import { TranscriptStore } from './transcript-store.ts';

function replay(messages: unknown[], store = new TranscriptStore()) {
  for (const message of messages) store.ingest(message);
  return store.getMessages();
}

const fence = (type: string, payload: object) =>
  `\`\`\`card:${type}\n${JSON.stringify(payload)}\n\`\`\``;

test('streamed pieces are appended whole, unless the stream resends its text', () => {
  const cases: [string[], string][] = [
    [['10', '00'], '1000'],
    [['哈', '哈', '哈', '哈'], '哈哈哈哈'],
    [['abc', 'abcdef', 'defgh', 'ghij'], 'abcdefghij'],
  ];
  for (const [pieces, text] of cases) {
    expect(replay(streamedText(...pieces))).toMatchObject([{ text, status: 'done' }]);
  }
});

test('a text that was streamed before a reload is not repeated by its complete message', () => {
  const store = new TranscriptStore();
  store.replaceMessages(replay(streamedText('I will ', 'write it.')));
  store.noteResume();
  const answers = ['I will write it.', 'Done.'];
  const messages = answers.map((text) => assistantMessage({ type: 'text', text }));
  expect(replay(messages, store)).toMatchObject(answers.map((text) => ({ text })));
});

test('a streamed tool call that the complete message repeats is one item', () => {
  const input = { file_path: 'app.js', content: 'a\nb' };
  const block = { type: 'tool_use', id: 'w', name: 'Write' };
  const delta = (partial_json: string) =>
    streamEvent({
      type: 'content_block_delta',
      index: 1,
      delta: { type: 'input_json_delta', partial_json },
    });
  const store = new TranscriptStore();
  const streamed = [
    streamEvent({ type: 'content_block_start', index: 1, content_block: block }),
    delta(JSON.stringify(input).slice(0, 9)),
    delta(JSON.stringify(input).slice(9)),
    streamEvent({ type: 'content_block_stop', index: 1 }),
  ];
  expect(replay(streamed, store)).toMatchObject([{ title: '正在创建 app.js', status: 'running' }]);
  const rest = [
    assistantMessage({ ...block, input }),
    toolResult(undefined, [{ text: 'created' }]),
  ];
  expect(replay(rest, store)).toMatchObject([
    { title: '已创建 app.js', detail: '+2', status: 'success' },
  ]);
});

test('a result reaches its call after a reload, and never that of another run', () => {
  const calls = ['call_0', 'call_1'].map((id) =>
    assistantMessage({ type: 'tool_use', id, name: 'Bash', input: { command: `make ${id}` } }),
  );
  const before = new TranscriptStore();
  before.beginRun('run-1');
  const store = new TranscriptStore();
  store.replaceMessages(structuredClone(replay(calls, before)));
  store.beginRun('run-1');
  store.noteResume();
  expect(replay([calls[1], toolResult('call_0', 'first')], store)).toMatchObject([
    { status: 'success', expandedContent: 'make call_0\n\nfirst' },
    { status: 'running' },
  ]);

  store.beginRun('run-2');
  const items = replay([calls[0], toolResult('call_0', 'second')], store);
  expect(items.map((item) => 'status' in item && item.status)).toEqual([
    'success',
    'running',
    'success',
  ]);
  expect(new Set(items.map(({ id }) => id)).size).toBe(3);
});

test('only a short result line cancels a call, and only whole words ask for attention', () => {
  const items = replay([
    ...toolCall('Read', {}, '<button>\nCancel\n</button>'),
    ...toolCall('Bash', {}, 'Cancelled by the user'),
    { type: 'system', subtype: 'status', note: 'generate' },
    { type: 'system', subtype: 'api_retry', error: 'rate_limit' },
    ...[null, 'text', { type: 'assistant', message: { content: [null] } }],
  ]);
  expect(items).toMatchObject([
    { status: 'success' },
    { status: 'canceled' },
    { severity: 'warning' },
  ]);
});

test('the end of a session settles open work', () => {
  const work = () => [
    ...toolCall('Bash', {}, 'exit 1', true),
    streamEvent({ type: 'task_started', task_id: 't' }),
  ];
  expect(replay([...work(), { type: 'result', subtype: 'success' }])).toMatchObject([
    { status: 'success', recovered: true, detail: '已恢复' },
    { type: 'task', status: 'success' },
  ]);
  const failure = { type: 'result', subtype: 'error_max_turns', is_error: true };
  expect(replay([...work(), failure])).toMatchObject([
    { status: 'error' },
    { status: 'error' },
    { type: 'system', severity: 'error' },
  ]);
});

test('cards are split out of a finished text, once, and those of the page are dropped', () => {
  const kickoff = fence('kickoff', { understanding: '我的理解： 一个\n番茄钟' });
  const items = replay([
    ...streamedText('before ', fence('Plan', { title: 'p' }), ' after <card:a.b>{oops</card:a.b>'),
    ...streamedText(kickoff, fence('progress.notify', {})),
    ...streamedText(kickoff),
  ]);
  expect(items).toMatchObject([
    { text: 'before' },
    { cardType: 'plan', payload: { title: 'p' }, source: 'llm' },
    { text: 'after' },
    { cardType: 'a_b', payload: { __raw: '{oops' } },
    { text: '一个 番茄钟', source: 'requirement_understanding' },
  ]);
});

test('a run keeps one card per key: with the first id, except for a new question', () => {
  const store = new TranscriptStore();
  store.addCard('done', {}, { source: 'client_fallback' });
  store.beginRun('run-1');
  const ids = () => store.getMessages().map(({ id }) => id);
  replay(streamedText(fence('done', { n: 1 }), fence('ask', { n: 1 })), store);
  const [doneId, askId] = ids();
  replay(streamedText(fence('done', { n: 2 }), fence('ask', { n: 2 })), store);
  expect(ids()[0]).toBe(doneId);
  expect(ids()).not.toContain(askId);
  store.beginRun('run-2');
  expect(replay(streamedText(fence('done', { n: 3 })), store)).toMatchObject([
    { cardType: 'done', payload: { n: 2 }, runId: 'run-1' },
    { cardType: 'ask', payload: { n: 2 } },
    { cardType: 'done', payload: { n: 3 }, runId: 'run-2' },
  ]);
});

test("tool calls advance the current run's working card", () => {
  const store = new TranscriptStore();
  const earlier = store.addCard('working', {}, { runId: 'run-1' });
  store.beginRun('run-2');
  const card = store.addCard('working');
  replay(toolCall('Bash', { command: '$KIVOSTRELL_CLI validate' }), store);
  expect(card.payload).toMatchObject({
    title: '正在检查应用体验',
    steps: ['done', 'done', 'done', 'active', 'pending'].map((state) => ({ state })),
  });
  replay(toolCall('Bash', { command: '$KIVOSTRELL_CLI install .' }, 'ok'), store);
  expect([card.payload.title, store.state.appDelivered]).toEqual(['应用已经装好', true]);
  expect(earlier.payload).toEqual({});
  store.beginRun('run-3');
  expect(store.state.appDelivered).toBe(false);
});
