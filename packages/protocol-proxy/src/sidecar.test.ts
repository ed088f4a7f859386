import Anthropic from '@anthropic-ai/sdk';
import { expect, onTestFinished, test } from 'vitest';
import { type ModelTurn, startModelServer } from '../../../testing/model-server.ts';
import { type ConcreteProtocol, concreteProtocols } from './protocols.ts';
import { type Refusal, startSidecar } from './sidecar.ts';

const apiKey = 'sk-upstream-secret';
const question = {
  model: 'alias',
  max_tokens: 9000,
  messages: [{ role: 'user' as const, content: 'Hi' }],
};

async function open(
  defaultTarget: ConcreteProtocol,
  turns: ModelTurn[],
  modelOverride = 'real-model',
) {
  const upstream = await startModelServer({ turns, apiKey });
  const refusals: Refusal[] = [];
  const sidecar = await startSidecar({
    port: 0,
    host: '127.0.0.1',
    upstreamBaseUrl: upstream.url,
    upstreamApiKey: apiKey,
    defaultTarget,
    modelOverride,
    maxOutputTokens: 4000,
    onRefusal: (refusal) => refusals.push(refusal),
  });
  onTestFinished(async () => void (await Promise.all([sidecar.stop(), upstream.close()])));
  const client = new Anthropic({ baseURL: sidecar.url, apiKey, maxRetries: 0 });
  return { upstream, sidecar, client, refusals };
}

const imageUrl = 'data:image/png;base64,AAAA';
const weatherCall = { name: 'weather', arguments: '{"city":"北京 🙂"}' };
const cached = { type: 'ephemeral' as const };
const system = [{ type: 'text' as const, text: 'Be brief', cache_control: cached }];
const secondRequests = {
  anthropic: { max_tokens: 4000, system, tool_choice: { type: 'any' } },
  'openai-chat': {
    max_tokens: 4000,
    tool_choice: 'required',
    tools: [{ type: 'function', function: { name: 'weather', parameters: { type: 'object' } } }],
    messages: [
      { role: 'system', content: 'Be brief' },
      { role: 'user', content: 'Hi' },
      {
        content: 'Looking.',
        reasoning_content: 'Hmm.',
        tool_calls: [{ id: 'a', function: weatherCall }, { id: 'b' }],
      },
      { role: 'tool', tool_call_id: 'a', content: '(the image follows)' },
      { role: 'tool', tool_call_id: 'b', content: 'Error: no city' },
      { role: 'user', content: [{ image_url: { url: imageUrl } }] },
    ],
  },
  'openai-responses': {
    max_output_tokens: 4000,
    instructions: 'Be brief',
    tools: [{ type: 'function', name: 'weather', parameters: { type: 'object' } }],
    input: [
      { role: 'user', content: [{ type: 'input_text', text: 'Hi' }] },
      { role: 'assistant', content: [{ type: 'output_text', text: 'Looking.' }] },
      { type: 'function_call', call_id: 'a', ...weatherCall },
      { type: 'function_call', call_id: 'b' },
      { type: 'function_call_output', call_id: 'a' },
      { type: 'function_call_output', call_id: 'b', output: 'Error: no city' },
      { role: 'user', content: [{ type: 'input_image', image_url: imageUrl }] },
    ],
  },
};

test.each(concreteProtocols)(
  'the official client holds a conversation with tools through %s',
  async (target) => {
    const calls = [
      { id: 'a', name: 'weather', input: { city: '北京 🙂' } },
      { id: 'b', name: 'weather', input: {} },
    ];
    const { client, upstream } = await open(target, [
      {
        thinking: 'Hmm.',
        text: 'Looking.',
        tools: calls,
        usage: { input: 100, cached: 30, output: 7 },
      },
      { text: 'Sunny', truncated: true },
    ]);
    const request = {
      ...question,
      system,
      tools: [{ name: 'weather', input_schema: { type: 'object' as const } }],
      tool_choice: { type: 'any' as const },
    };
    const first = await client.messages.stream(request).finalMessage();
    expect(first).toMatchObject({
      content: [{ thinking: 'Hmm.' }, { text: 'Looking.' }, ...calls],
      stop_reason: 'tool_use',
      usage: { input_tokens: 70, cache_read_input_tokens: 30, output_tokens: 7 },
    });

    const source = { type: 'base64', media_type: 'image/png', data: 'AAAA' } as const;
    const results: Anthropic.ToolResultBlockParam[] = [
      { type: 'tool_result', tool_use_id: 'a', content: [{ type: 'image', source }] },
      { type: 'tool_result', tool_use_id: 'b', content: 'no city', is_error: true },
    ];
    const second = await client.messages.create({
      ...request,
      messages: [
        ...request.messages,
        { role: 'assistant', content: first.content },
        { role: 'user', content: results },
      ],
    });
    expect(second).toMatchObject({ content: [{ text: 'Sunny' }], stop_reason: 'max_tokens' });
    expect(upstream.requests[1]).toMatchObject({
      protocol: target,
      body: { model: 'real-model', ...secondRequests[target] },
    });
  },
);

test('DeepSeek gets the reasoning field of a tool call whose reasoning the agent has dropped', async () => {
  const { client, upstream } = await open('openai-chat', [{ text: 'Sunny' }], 'deepseek-v4-pro');
  const call = { type: 'tool_use' as const, id: 'a', name: 'weather', input: {} };
  const result = { type: 'tool_result' as const, tool_use_id: 'a', content: '20 °C' };
  const messages: Anthropic.MessageParam[] = [
    ...question.messages,
    { role: 'assistant', content: [call] },
    { role: 'user', content: [result] },
  ];
  await client.messages.create({ ...question, messages });
  expect(upstream.requests[0]?.body.messages).toMatchObject([{}, { reasoning_content: '' }, {}]);
});

test('a request for too long an answer is repeated with the limit that the upstream names', async () => {
  const error = 'max_tokens is too large: 4000. This model supports at most 2048 completion tokens';
  const { client, upstream } = await open('openai-chat', [{ status: 400, error }, { text: 'Hi' }]);
  expect(await client.messages.create(question)).toMatchObject({ content: [{ text: 'Hi' }] });
  expect(upstream.requests.map(({ body }) => body.max_tokens)).toEqual([4000, 2048]);
});

test.each(concreteProtocols)(
  'failures of %s reach the client as errors, without the key',
  async (target) => {
    const { client, upstream } = await open(target, [
      { status: 429, error: `over 2000 max_tokens per minute, ${apiKey}`, retryAfterMs: 2000 },
      { text: 'Half', end: 'error', error: 'overloaded' },
      { text: 'Half', end: 'cut' },
      { text: 'Half', end: 'early' },
      { page: '<h1>Log in</h1>' },
      { text: 'Endless', end: 'stall' },
    ]);
    const ask = () => client.messages.stream(question).finalMessage();
    const limited = await ask().catch((error) => error);
    expect(limited).toMatchObject({
      status: 429,
      error: {
        error: { type: 'rate_limit_error', message: 'over 2000 max_tokens per minute, [key]' },
      },
    });
    expect(limited.headers.get('retry-after')).toBe('2');
    await expect(ask()).rejects.toThrow('overloaded');
    for (const _ of ['cut', 'early', 'page']) await expect(ask()).rejects.toThrow();

    // The text arrives while the upstream is still open, and leaving ends the upstream request.
    for await (const event of client.messages.stream(question)) {
      if (event.type === 'content_block_delta') break;
    }
    await upstream.requests.at(-1)?.closed;
  },
);

test('interleaved tool calls become whole blocks, and a refusal is reported', async () => {
  const chunk = (delta: object, finish_reason?: string) => ({
    choices: [{ delta, finish_reason }],
  });
  const piece = (index: number, json: string, id?: string) =>
    chunk({
      tool_calls: [{ index, id, function: { name: id === undefined ? id : 'f', arguments: json } }],
    });
  const { client, refusals } = await open('openai-chat', [
    {
      events: [
        piece(0, '{"a"', 'x'),
        piece(1, '{"b"', 'y'),
        piece(0, ':1}'),
        piece(1, ':2}'),
        '[DONE]',
      ],
    },
    // A server that numbers and names none of its calls sends each of them whole.
    { events: [piece(0, '{"a":1}', ''), piece(0, '{"b":2}', ''), '[DONE]'] },
    { events: [chunk({ refusal: 'No.' }, 'stop')] },
  ]);
  const { content } = await client.messages.stream(question).finalMessage();
  expect(content).toMatchObject([
    { id: 'x', input: { a: 1 } },
    { id: 'y', input: { b: 2 } },
  ]);
  const unnamed = await client.messages.stream(question).finalMessage();
  expect(unnamed.content).toMatchObject([{ input: { a: 1 } }, { input: { b: 2 } }]);
  const { id, stop_reason } = await client.messages.create(question);
  expect(refusals).toEqual([{ reqId: id, model: 'real-model', stopReason: stop_reason }]);
});

test('nothing is forwarded without the key, or if it cannot be translated', async () => {
  const { sidecar, upstream } = await open('openai-chat', []);
  const document = { ...question, messages: [{ role: 'user', content: [{ type: 'document' }] }] };
  const cases: [Record<string, string>, object, number][] = [
    [{}, question, 401],
    [{ 'x-api-key': 'wrong' }, question, 401],
    [{ authorization: `Bearer ${apiKey}` }, {}, 400],
    [{ 'x-api-key': apiKey }, document, 400],
  ];
  for (const [headers, body, status] of cases) {
    const init = { method: 'POST', headers, body: JSON.stringify(body) };
    expect((await fetch(`${sidecar.url}/v1/messages`, init)).status).toBe(status);
  }
  expect(upstream.requests).toEqual([]);
});
