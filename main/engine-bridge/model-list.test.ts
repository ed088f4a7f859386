import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { candidateUrls, fetchModels, filterProviderModels } from './model-list.ts';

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
    ['http://a/anthropic', true, undefined, ['http://a/anthropic/v1/models', 'http://a/models']],
    ['ftp://a', true, 'http://a/models', []],
  ];
  for (const [baseUrl, isAnthropic, modelsUrl, urls] of cases) {
    const request = { baseUrl, isAnthropic, apiKey: 'k', ...(modelsUrl && { modelsUrl }) };
    expect(candidateUrls(request), baseUrl).toEqual(urls);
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

test('a web page, an empty list or a redirect leads to the next address, a refused key ends it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(`${request.url} ${request.headers.authorization}`);
    if (request.url === '/refused/models') response.writeHead(401).end();
    else if (request.url === '/moved/models')
      response.writeHead(302, { location: '/v1/models' }).end();
    else if (request.url?.endsWith('/v1/models'))
      response.end('{"data":[{"id":"m"},{"id":""},{}]}');
    else response.end('<html>Welcome</html>');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const ask = (path: string, apiKey = 'key') =>
    fetchModels({ baseUrl: origin + path, apiKey, isAnthropic: false });

  expect(await ask('/relay')).toEqual(['m']);
  expect(await ask('/moved')).toEqual(['m']);
  expect(await ask('/refused')).toEqual([]);
  expect(await ask('/relay', 'kéy')).toEqual([]);
  expect(asked).toEqual(
    [
      '/relay/models',
      '/relay/v1/models',
      '/moved/models',
      '/moved/v1/models',
      '/refused/models',
    ].map((path) => `${path} Bearer key`),
  );
});
