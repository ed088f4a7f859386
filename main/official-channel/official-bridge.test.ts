import { afterAll, expect, test, vi } from 'vitest';
import { serveOnLoopback } from '../../testing/services/serve.ts';
import { requestOfficial } from './official-bridge.ts';

const chunk = new Uint8Array(10_000).fill(97);
const bodies: Record<string, UnderlyingDefaultSource> = {
  '/stalled': { start: (stream) => stream.enqueue(chunk) },
  '/endless': { pull: (stream) => stream.enqueue(chunk) },
};
const server = await serveOnLoopback(({ url }) => {
  const body = bodies[new URL(url).pathname];
  return body ? new Response(new ReadableStream(body)) : Response.redirect('http://other.invalid');
});
afterAll(server.close);

test('a request reaches only the official host', async () => {
  const cases = [
    ['', server.url, '/me', 'NO_SERVICE'],
    ['http://api.example', 'http://api.example', '/me', 'NO_SERVICE'],
    ['https://api.example', 'http://api.example', '/me', 'FORBIDDEN_HOST'],
    ['https://api.example', 'https://api.example', '.evil.invalid/me', 'FORBIDDEN_HOST'],
    ['https://api.example', 'https://api.example', '@evil.invalid/me', 'FORBIDDEN_HOST'],
    ['http://127.0.0.1:1', server.url, '/me', 'FORBIDDEN_HOST'],
    [server.url, server.url, '', 'INVALID_REQUEST'],
  ];
  for (const [origin, base, path, code] of cases) {
    vi.stubEnv('KIVOSTRELL_OFFICIAL_API', origin);
    expect(await requestOfficial({ base, path }), `${base}${path}`).toMatchObject({
      error: { code },
    });
  }
});

test('a stalled body times out, an endless one is cut, and a redirect is not followed', async () => {
  vi.stubEnv('KIVOSTRELL_OFFICIAL_API', server.url);
  const get = (path: string, ms?: number) => requestOfficial({ base: `${server.url}//`, path }, ms);
  expect(await get('/stalled', 300)).toMatchObject({ error: { code: 'TIMEOUT' } });
  expect(await get('/endless')).toMatchObject({ data: { text: 'a'.repeat(65_536) } });
  expect(await get('/moved')).toMatchObject({ data: { status: 302 } });
});
