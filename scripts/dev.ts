// For writing the shell page: it renews itself as you type, and the desktop starts again when a
// file of the main process changes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer as createSocketServer } from 'node:net';
import { createServer } from 'vite';

export async function develop(args: string[]): Promise<void> {
  // The page has an address of the desktop's own, so it must be told where its news come from.
  const port = await findFreePort();
  const server = await createServer({
    server: {
      port,
      strictPort: true,
      hmr: { protocol: 'ws', host: 'localhost', clientPort: port },
    },
  });
  await server.listen();
  if (process.env.KIVO_WEB_ONLY === '1') {
    // The pages alone, for any browser: without the desktop they can only show themselves.
    server.printUrls();
    return;
  }
  const desktop = spawn(
    process.execPath,
    ['--watch', '--watch-preserve-output', 'scripts/dev-desktop.ts', ...args],
    {
      stdio: 'inherit',
      env: { ...process.env, KIVOSTRELL_DEV_SERVER_URL: `http://localhost:${port}` },
    },
  );
  desktop.once('exit', (code) => process.exit(code ?? 0));
  // Ctrl+C reaches the desktop too; it ends in order, and this process after it.
  process.on('SIGINT', () => {});
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.on(signal, () => desktop.kill());
}

async function findFreePort(): Promise<number> {
  const probe = createSocketServer().listen(0, 'localhost');
  await once(probe, 'listening');
  const { port } = probe.address() as AddressInfo;
  probe.close();
  return port;
}
