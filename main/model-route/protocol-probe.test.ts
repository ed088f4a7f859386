import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import {
  balanceReason,
  invalidKeyReason,
  type ProbeCheckRequest,
} from '../../contracts/ipc/model-route.ts';
import { startModelServer } from '../../testing/model-server.ts';
import { type Caller, dispatchCall } from '../ipc/registry.ts';
import { registerProtocolProbeIPC } from './protocol-probe.ts';

registerProtocolProbeIPC();
const shell = { kind: 'shell' } as Caller;
const key = 'sk-0123456789abcdef';

const check = (request: unknown) => dispatchCall(shell, 'protocol-probe:check', [request]);
const latencyMs = expect.any(Number);

async function serve(respond: (request: IncomingMessage, response: ServerResponse) => void) {
  const methods: string[] = [];
  const server = createServer((request, response) => {
    methods.push(request.method ?? '');
    respond(request, response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return { methods, baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test("the chat probe uses each protocol's endpoint and token limit", async () => {
  const server = await startModelServer({ turns: () => ({ text: 'Hi' }), apiKey: key });
  onTestFinished(() => server.close());
  for (const protocol of ['anthropic', 'openai-chat', 'openai-responses'] as const) {
    const request: ProbeCheckRequest = {
      baseUrl: server.url,
      apiKey: key,
      protocol,
      model: 'openai.o3-mini',
    };
    expect(await check(request), protocol).toEqual({
      ok: true,
      data: {
        endpointReachable: true,
        chatWorked: true,
        hasContentResponse: true,
        status: 200,
        latencyMs,
      },
    });
    expect(await check({ ...request, apiKey: 'sk-another' })).toMatchObject({
      data: { chatWorked: false, status: 401, error: '401: invalid api key' },
    });
  }
  expect(server.requests.map(({ path, body }) => [path, body])).toMatchObject([
    ['/v1/messages', { max_tokens: 1 }],
    ['/v1/chat/completions', { max_completion_tokens: 16 }],
    ['/v1/responses', { max_output_tokens: 16 }],
  ]);
});

test('a failed chat is explained, and no result contains the key', async () => {
  const error = (message: string) => JSON.stringify({ error: { message, code: 'invalid' } });
  const cases: [status: number, body: string, result: object, apiKey?: string][] = [
    [404, error('This is not a chat model'), { error: '404: This is not a chat model' }],
    [400, error('账户余额充足，但是模型不存在'), { error: '400: 账户余额充足，但是模型不存在' }],
    [402, error('Insufficient Balance'), { error: balanceReason }],
    [429, error('You exceeded your current quota'), { error: balanceReason }],
    [404, '<html><a href="/billing">Billing</a></html>', { error: 'HTTP 404' }],
    [401, error(`no such key: ${key}`), { error: '401: no such key: [key]' }],
    [
      503,
      `${'x'.repeat(495)}${key}`,
      { error: 'HTTP 503', responseSnippet: `${'x'.repeat(495)}[key]` },
    ],
    [401, error('invalid token "val"'), { error: '401: invalid token "[key]"' }, 'val'],
    [201, '{}', { error: 'HTTP 201' }],
    [
      200,
      '<html>',
      {
        chatWorked: true,
        hasContentResponse: false,
        error: 'response missing assistant content for declared protocol',
      },
    ],
  ];
  for (const [status, body, result, apiKey = key] of cases) {
    const { methods, baseUrl } = await serve(({ method }, response) => {
      response.writeHead(method === 'HEAD' ? 405 : status).end(method === 'HEAD' ? '' : body);
    });
    expect(await check({ baseUrl, apiKey, protocol: 'openai-chat', model: 'm' })).toEqual({
      ok: true,
      data: { endpointReachable: true, chatWorked: false, status, latencyMs, ...result },
    });
    expect(methods).toEqual(['HEAD', 'POST']);
  }
});

test('a key that no request can carry is named as the reason', async () => {
  const { baseUrl } = await serve((_, response) => response.end());
  const request = { baseUrl, protocol: 'openai-chat', model: 'm', apiKey: 'ｓｋ-1' };
  expect(await check(request)).toMatchObject({
    data: { endpointReachable: true, chatWorked: false, error: invalidKeyReason },
  });
});

test('a probe times out both before and in the middle of a response', async () => {
  const silent = await serve(() => {});
  const stalled = await serve(({ method }, response) => {
    response.writeHead(200);
    if (method === 'HEAD') response.end();
    else response.write('{');
  });
  // The limit also applies to the HEAD request that must succeed, so it cannot be very short.
  const request = { apiKey: '', protocol: 'anthropic', model: 'm', timeoutMs: 3000 };
  const error = 'timeout after 3000ms';
  const checks = [silent, stalled].map(({ baseUrl }) => check({ ...request, baseUrl }));
  expect(await Promise.all(checks)).toEqual([
    { ok: true, data: { endpointReachable: false, chatWorked: false, latencyMs, error } },
    { ok: true, data: { endpointReachable: true, chatWorked: false, latencyMs, error } },
  ]);
  expect(silent.methods).toEqual(['HEAD']);
  const gone = await startModelServer({ turns: [] });
  await gone.close();
  expect(await check({ ...request, baseUrl: gone.url })).toMatchObject({
    data: { endpointReachable: false, error: 'nothing listens at this address' },
  });
});

test('an invalid request is rejected', async () => {
  const cases: [unknown, string][] = [
    [undefined, 'params required'],
    [{ apiKey: '' }, 'baseUrl required'],
    [{ baseUrl: 'http://a' }, 'apiKey required'],
    [{ baseUrl: 'http://a', apiKey: '', protocol: 'openai' }, 'unknown protocol: openai'],
  ];
  for (const [request, message] of cases) {
    expect(await check(request)).toEqual({ ok: false, error: { code: 'BAD_INPUT', message } });
  }
});
