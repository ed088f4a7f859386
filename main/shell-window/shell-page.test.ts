import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { SchemeHandler, Session } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveShellPages } from './shell-page.ts';

test('in development, a path that looks like a host still goes to the development server', async () => {
  const server = createServer(({ url }, response) => response.end(url)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  vi.stubEnv('KIVOSTRELL_DEV_SERVER_URL', `http://127.0.0.1:${port}/`);
  onTestFinished(() => {
    server.close();
    vi.unstubAllEnvs();
  });
  let handler: SchemeHandler | undefined;
  const session = {
    handleScheme: (_scheme, given) => {
      handler = given;
    },
  } as Session;
  serveShellPages(session);

  const response = await handler?.(new Request('kivoshell://desktop//evil.invalid/x?y'), session);
  expect(await response?.text()).toBe('//evil.invalid/x?y');
});
