import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type ModelTurn, startModelServer } from '../../../testing/model-server.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { AnswerParser } from './answer-parser.ts';
import { executeStreamingLlmCall, LLM_TIMING } from './streaming-call.ts';

async function scriptModel(turns: ModelTurn[], protocol = 'openai-chat', idleMs = 60_000) {
  const server = await startModelServer({ turns, apiKey: 'secret-key' });
  onTestFinished(() => server.close());
  const cfg = { provider: 'custom', apiKey: 'secret-key', model: server.url, baseUrl: server.url };
  const messages = [
    { role: 'system', content: 'Be brief' },
    { role: 'user', content: 'Hi' },
  ] as const;
  const request = { cfg: { ...cfg, protocol }, messages, maxTokens: 50, temperature: 0.2 };
  const ask = (more: { signal?: AbortSignal; log?(): void } = {}) =>
    executeStreamingLlmCall(
      { ...request, telemetrySource: 'main-ipc', log: () => {}, ...more },
      { ...LLM_TIMING, idleMs, retryBackoffsMs: [1, 1] },
    );
  return { ask, requests: server.requests };
}

test.for(['anthropic', 'openai-chat', 'openai-responses'])(
  'the answer holds its text once and no reasoning: %s',
  async (protocol) => {
    const turn = { thinking: 'Hmm', text: ['Grü', 'ße 你好'], usage: { input: 7, output: 3 } };
    const { ask, requests } = await scriptModel([turn], protocol);
    expect(await ask()).toEqual({ ok: true, text: 'Grüße 你好', tokensUsed: 10 });
    expect(JSON.stringify(requests[0]?.body)).toContain('Be brief');
  },
);

test('only transient failures are retried, and a failure is never passed off as an answer', async () => {
  const fine = { text: 'fine' };
  const cases: [turns: ModelTurn[], attempts: number, error?: RegExp][] = [
    [[{ status: 503 }, { text: 'half', end: 'cut' }, fine], 3],
    [[{ status: 503 }, { status: 502 }, { status: 504 }, fine], 3, /with 504/],
    [[{ status: 429, error: 'slow down, secret-key' }, fine], 1, /slow down, \[key\]/],
    [[{ text: 'half', end: 'error', error: 'overloaded' }, fine], 1, /overloaded/],
    [[{ thinking: 'Hmm' }, fine], 1, /only reasoned/],
  ];
  for (const [turns, attempts, error] of cases) {
    const { ask, requests } = await scriptModel(turns);
    expect(await ask()).toMatchObject(error ? { error: expect.stringMatching(error) } : fine);
    expect(requests).toHaveLength(attempts);
  }
  for (const protocol of ['anthropic', 'openai-chat', 'openai-responses']) {
    const { ask } = await scriptModel([{ text: 'half', end: 'early' }, fine], protocol);
    expect(await ask(), protocol).toMatchObject(fine);
  }
  const stalled = await scriptModel([{ text: 'half', end: 'stall' }], 'anthropic', 200);
  expect(await stalled.ask()).toEqual({ ok: false, error: 'The model was silent for 0.2s' });
});

test('the usage of a call that was stopped is recorded as aborted', async () => {
  const userData = await useTemporaryUserData();
  // Long enough for an entry about its progress.
  const turn: ModelTurn = {
    text: 'x'.repeat(20_000),
    end: 'stall',
    usage: { input: 7, output: 3 },
  };
  const { ask } = await scriptModel([turn], 'anthropic');
  const stop = new AbortController();
  const reply = await ask({ signal: stop.signal, log: () => stop.abort() });
  expect(reply).toMatchObject({ ok: false });
  const readRows = () =>
    globSync(join(userData, 'token-usage/v1/*.jsonl')).map((path) => readFileSync(path, 'utf8'));
  // The file is there before its row.
  await expect.poll(readRows).toEqual([expect.stringMatching(/\n$/)]);
  const [row = ''] = readRows();
  expect(JSON.parse(row)).toMatchObject({ status: 'aborted', inputTokens: 7 });
});

test('a model that refuses a temperature is never sent one again', async () => {
  const refusal = { status: 400, error: 'invalid temperature: only 1 is allowed' };
  const { ask, requests } = await scriptModel([refusal, { text: 'a' }, { text: 'b' }]);
  expect([await ask(), await ask()]).toMatchObject([{ text: 'a' }, { text: 'b' }]);
  expect(requests.map(({ body }) => body.temperature)).toEqual([0.2, undefined, undefined]);
});

test('a plain JSON body yields its text', () => {
  const answer = new AnswerParser();
  answer.push(JSON.stringify({ choices: [{ message: { content: 'plain' } }] }, null, 2));
  answer.end();
  expect(answer.text).toBe('plain');
});
