import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { detectProtocol } from './detect.ts';
import { candidateUrls, fetchModels, filterProviderModels } from './model-list.ts';
import { normalizeBaseUrl } from './normalize.ts';

test('each protocol has its own order of addresses', () => {
  const cases: [string, boolean, string | undefined, string[]][] = [
    [
      'http://a/v1/chat/completions/',
      false,
      undefined,
      ['http://a/v1/models', 'http://a/v1/v1/models'],
    ],
    [
      'HTTPS://u:p@A:443/?q#f',
      false,
      'https://a/v1/models',
      ['https://a/v1/models', 'https://a/models'],
    ],
    ['http://a', true, undefined, ['http://a/v1/models']],
    ['http://a/v1', true, undefined, ['http://a/v1/models']],
    ['http://a/anthropic', true, undefined, ['http://a/anthropic/v1/models', 'http://a/models']],
    ['ftp://a', true, 'http://a/models', []],
    ['https://a', false, 'https://evil/models', ['https://a/models', 'https://a/v1/models']],
  ];
  for (const [baseUrl, isAnthropic, modelsUrl, urls] of cases) {
    expect(candidateUrls(baseUrl, isAnthropic, modelsUrl), baseUrl).toEqual(urls);
  }
});

test('only models for chats with tools are offered, snapshots only without their model', () => {
  const ids = [
    'o3',
    'gpt-4o-2024-08-06',
    'gpt-4o',
    'x-2024-01-01',
    'text-embedding-3',
    'ft:gpt-4o:me',
  ];
  expect(filterProviderModels(ids)).toEqual(['gpt-4o', 'o3', 'x-2024-01-01']);
});

type Reply = [status: number, body: string, headers?: Record<string, string>];

/** Responds by "METHOD path", and records the API keys it receives in `keys`. */
async function serve(replies: Record<string, Reply>) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const key = request.headers.authorization ?? request.headers['x-api-key'];
    asked.push(`${request.url} ${key}`);
    if (request.url?.startsWith('/silent')) return;
    const [status, body, headers] = replies[`${request.method} ${request.url}`] ?? [404, '{}'];
    response.writeHead(status, headers).end(body);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return { asked, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('a web page, an empty list or a redirect leads to the next address, a refused key ends it', async () => {
  const list = '{"data":[{"id":"m"},{"id":""},{}]}';
  const elsewhere = await serve({ 'GET /v1/models': [200, list] });
  const { asked, url } = await serve({
    'GET /relay/models': [200, '<html>Welcome</html>'],
    'GET /relay/v1/models': [200, list],
    'GET /moved/models': [302, '', { location: `${elsewhere.url}/v1/models` }],
    'GET /moved/v1/models': [200, list],
    'GET /refused/models': [401, '{}'],
  });
  const askFor = (path: string, key = 'key') => fetchModels(url + path, key, 'openai-chat');

  expect(await askFor('/relay')).toEqual([{ id: 'm' }]);
  expect(await askFor('/moved')).toEqual([{ id: 'm' }]);
  await expect(askFor('/refused')).rejects.toMatchObject({ code: 'FETCH_MODELS' });
  await expect(askFor('/relay', 'kéy')).rejects.toThrow(/^INVALID_KEY: (?!.*kéy)/);
  expect(asked).toEqual(
    [
      '/relay/models',
      '/relay/v1/models',
      '/moved/models',
      '/moved/v1/models',
      '/refused/models',
    ].map((path) => `${path} Bearer key`),
  );
  expect(elsewhere.asked).toEqual([]);
});

test('a server that never answers is waited for only once', async () => {
  const { asked, url } = await serve({});
  const request = fetchModels(`${url}/silent`, 'key', 'openai-chat', { timeoutMs: 500 });
  await expect(request).rejects.toThrow('no answer within 500 ms');
  // On a busy machine even the first request may come too late.
  expect(asked.length).toBeLessThan(2);
});

test('the protocol is detected from the endpoints that reject an empty request', async () => {
  const openai: Reply = [400, '{"error":{"message":"model required"}}'];
  const anthropic: Reply = [401, '{"type":"error","error":{"message":"no key"}}'];
  const { url } = await serve({
    'POST /v1/chat/completions': openai,
    'POST /v1/messages': anthropic,
    'POST /anthropic/v1/messages': anthropic,
    // This server checks the key before the path.
    'POST /anthropic/v1/chat/completions': anthropic,
    'POST /new/responses': openai,
    'POST /page/chat/completions': [200, '<html>'],
  });
  const cases = {
    '': 'openai-chat',
    '/anthropic/v1': 'anthropic',
    '/new': 'openai-responses',
    '/page': 'unknown',
  };
  for (const [path, protocol] of Object.entries(cases)) {
    expect(await detectProtocol(url + path, 'k'), path).toEqual({ protocol });
  }
});

test('a pasted URL is normalized to a base URL', () => {
  const cases: [string, string | undefined][] = [
    [' https://A.test/v1/chat/completions?x=1#y ', 'https://a.test/v1'],
    ['https://user:pass@a.test//anthropic//v1/messages/', 'https://a.test/anthropic/v1'],
    ['a.test/api/v3/', 'https://a.test/api/v3'],
    ['localhost:1234', 'http://localhost:1234'],
    ['', undefined],
    ['file:///etc', undefined],
    ['not an address', undefined],
  ];
  for (const [input, canonical] of cases) {
    if (canonical) expect(normalizeBaseUrl(input), input).toEqual({ canonical });
    else expect(() => normalizeBaseUrl(input), input).toThrow('no web address');
  }
});
