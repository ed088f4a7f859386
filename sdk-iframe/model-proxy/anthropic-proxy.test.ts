import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { serve } from '@hono/node-server';
import { Hono } from 'hono';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ModelTurn, startModelServer } from '../../testing/model-server.ts';
import { AnthropicProxy } from './anthropic-proxy.ts';
import { AUTHORING_PROXY_TOOL_RESULT_TEXT_LIMIT as textLimit } from './sanitize-body.ts';

const apiKey = 'sk-real-gateway-key';

async function open(turns: ModelTurn[]) {
  const gateway = await startModelServer({ turns, apiKey, slices: 'events' });
  const sizes: unknown[] = [];
  const logged: string[] = [];
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((line) => void logged.push(String(line)));
  }
  const proxy: AnthropicProxy = new AnthropicProxy({
    getPort: () => (server.address() as AddressInfo).port,
    updateSdkSessionMeta: (...record) => sizes.push(record),
  });
  const app = new Hono().route('/', proxy.routes);
  const server = serve({ fetch: app.fetch, port: 0, hostname: '127.0.0.1' }) as Server;
  await once(server, 'listening');
  onTestFinished(async () => {
    vi.useRealTimers();
    server.close().closeAllConnections();
    await gateway.close();
    vi.restoreAllMocks();
  });
  const route = { baseUrl: `${gateway.url}/`, apiKey, model: 'real-model', appId: 'app.a' };
  return { gateway, proxy, route, sizes, logged };
}

const post = (url: string, body: unknown) =>
  fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-api-key': 'proxy-x', 'anthropic-beta': 'b' },
    body: typeof body === 'string' ? body : JSON.stringify(body),
  });

test('a request reaches the gateway with the real key and model, and no log holds a secret', async () => {
  const { gateway, proxy, route, sizes, logged } = await open([{ text: 'Hi' }]);
  const options = { env: { ANTHROPIC_AUTH_TOKEN: apiKey } as NodeJS.ProcessEnv };
  proxy.applyAnthropicCompatProxyToSdkOptions(options, route);
  expect(JSON.stringify(options)).not.toContain(apiKey);

  const results = ['x'.repeat(textLimit), 'y'.repeat(800_000), '\0\x01\ufffdab'.repeat(9)];
  const content = results.map((text) => ({
    type: 'tool_result',
    content: [{ type: 'text', text }],
  }));
  const response = await post(`${options.env.ANTHROPIC_BASE_URL}/v1/messages?beta=hidden`, {
    model: 'alias',
    thinking: { type: 'enabled' },
    metadata: { user_id: 'the-user', other: 1 },
    messages: [{ role: 'user', content }],
  });
  expect(await response.json()).toMatchObject({ content: [{ text: 'Hi' }] });

  const [sent] = gateway.requests;
  expect(sent).toMatchObject({
    path: '/v1/messages',
    headers: { authorization: `Bearer ${apiKey}`, 'anthropic-beta': 'b' },
  });
  const { messages, ...rest } = sent?.body ?? {};
  const user_id = options.env.CLAUDE_CODE_ACCOUNT_UUID;
  expect(rest).toEqual({ model: 'real-model', metadata: { user_id, other: 1 } });
  const [atLimit, tooLong, binary] = messages[0].content.map(
    (block: (typeof content)[number]) => block.content[0]?.text,
  );
  expect(atLimit).toBe(results[0]);
  expect(tooLong.slice(textLimit)).toMatch(
    /^\n\n\[tool_result truncated .* chars=800000 sha256=\w{64}]$/,
  );
  expect(JSON.parse(binary)).toMatchObject({ chars: 45, truncated: true });
  const lastProxyRequestBytes = Number(sent?.headers['content-length']);
  expect(sizes).toEqual([
    ['app.a', { lastProxyRequestBytes, lastProxyRequestAt: expect.any(String) }],
  ]);
  const token = options.env.ANTHROPIC_API_KEY?.replace('proxy-', '');
  expect(logged.join('\n')).not.toMatch(new RegExp(`${apiKey}|${token}|hidden`));
});

test('streams, errors and breaks are relayed as they happen', async () => {
  const { gateway, proxy, route } = await open([
    { text: 'Early', end: 'stall' },
    { status: 429, error: `slow down, ${apiKey}`, retryAfterMs: 2000 },
  ]);
  const { baseUrl } = proxy.createAnthropicCompatProxyTarget(route);
  const reader = (await post(baseUrl, { stream: true })).body?.getReader();
  expect(Buffer.from((await reader?.read())?.value ?? []).toString()).toContain('message_start');

  const refused = await post(baseUrl, {});
  expect([refused.status, refused.headers.get('retry-after')]).toEqual([429, '2']);
  expect(await refused.text()).toContain('slow down, [key]');

  await gateway.close();
  const drain = async () => {
    while (!(await reader?.read())?.done);
  };
  await expect(drain()).rejects.toThrow('terminated');
  expect((await post(baseUrl, {})).status).toBe(502);
});

test('tokens are counted locally, and a target lives for two hours after its last use', async () => {
  const { proxy, route } = await open([]);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { baseUrl, token } = proxy.createAnthropicCompatProxyTarget(route);
  const count = async (body: string) =>
    proxy.routes.request(`${baseUrl}/v1/messages/count_tokens`, { method: 'POST', body });
  const messages = [{ content: [{ type: 'text', text: 'x'.repeat(30) }] }];
  vi.advanceTimersByTime(7_000_000);
  const counted = await count(JSON.stringify({ system: '0123456789', messages }));
  expect(await counted.json()).toEqual({ input_tokens: 10 });
  vi.advanceTimersByTime(7_000_000);
  expect((await count('{')).status).toBe(400);
  vi.advanceTimersByTime(7_200_000);
  expect((await count('')).status).toBe(404);
  proxy.createAnthropicCompatProxyTarget({ ...route, token });
  expect(await (await count('')).json()).toEqual({ input_tokens: 1 });
});
