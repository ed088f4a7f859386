import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveOnLoopback } from '../../testing/services/serve.ts';
import { setDesktop } from '../core/desktop.ts';
import { start } from './entry.ts';
import { fetchModels } from './model-list.ts';

test('the first model setup reaches its provider through the system proxy', async () => {
  const provider = await serveOnLoopback(() => Response.json({ data: [{ id: 'small' }] }));
  const proxy = createServer().on('connect', (_request, socket) => {
    const target = connect(Number(new URL(provider.url).port), '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      target.pipe(socket).pipe(target);
    });
  });
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
  onTestFinished(async () => {
    setDesktop(undefined);
    proxy.closeAllConnections();
    proxy.close();
    await provider.close();
  });

  const resolveProxy = async () => `PROXY 127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  for (const name of Object.keys(process.env)) if (/_proxy$/i.test(name)) vi.stubEnv(name, '');
  setDesktop({ defaultSession: { resolveProxy } } as unknown as Desktop);
  start();
  const request = { baseUrl: 'http://provider.invalid/v1', apiKey: 'key', isAnthropic: false };
  expect(await fetchModels(request)).toEqual(['small']);
});
