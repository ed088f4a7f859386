// Development mode: the shell page hot-reloads, and the desktop restarts when a file of the main
// process changes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer as createSocketServer } from 'node:net';
import { createServer } from 'vite';

export async function develop(args: string[]): Promise<void> {
  // The page is served from the desktop's own origin, so the hot-reload client needs an explicit port.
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
    // Serve only the pages, for any browser; they have no `desktopAPI` there.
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
  // Ctrl+C reaches the desktop too; it shuts down cleanly, and this process follows.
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
