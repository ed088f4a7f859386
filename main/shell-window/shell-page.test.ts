import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { SchemeHandler, Session } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import { answerFromStorage } from './page-storage.ts';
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

test("only the shell's own pages get its storage", async () => {
  const cases: [site: string, page: string | undefined, status: number][] = [
    ['same-origin', 'kivoshell://desktop/index.html?shell_theme=planc', 200],
    // Apps reach each address of ours through a path of their own origin.
    ['same-origin', 'kivostrell://apps/app.local.notes/index.html', 403],
    ['same-origin', undefined, 403],
    // The shell renders untrusted pages in sandboxed frames.
    ['cross-site', 'kivoshell://desktop/index.html', 403],
  ];
  for (const path of ['/storage.js', '/storage/kivostrell-locale']) {
    for (const [site, referer, status] of cases) {
      const headers = { 'sec-fetch-site': site, ...(referer && { referer }) };
      const request = new Request(`kivoshell://desktop${path}`, { headers });
      const response = await answerFromStorage(path, request);
      expect(response?.status, `${path} from ${site} ${referer}`).toBe(status);
    }
  }
});
