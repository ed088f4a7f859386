// The baseline: our page in the same browser, without a desktop around it.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile, rm } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { type Browser, chromium, type Page } from 'playwright-core';

const builtPages = new URL('../build/pages/', import.meta.url).pathname;
const types: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
};

/** Serves the built pages as they are. */
export async function servePages(
  folder = builtPages,
): Promise<{ server: Server; address: string }> {
  const server = createServer(async (request, response) => {
    const file = join(folder, request.url ?? '');
    const content = await readFile(file).catch(() => undefined);
    response.writeHead(content ? 200 : 404, {
      'content-type': types[extname(file)] ?? 'font/woff2',
    });
    response.end(content);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return { server, address: `http://127.0.0.1:${port}/index.html` };
}

/** No debugger is attached until `connect`, since one would slow the browser down. */
export function startBareBrowser(profileFolder: string, address: string) {
  const portFile = join(profileFolder, 'DevToolsActivePort');
  const program: ChildProcess = spawn(
    findBrowser(process.env.KIVOSTRELL_BROWSER),
    [
      `--user-data-dir=${profileFolder}`,
      '--headless=new',
      '--remote-debugging-port=0',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      address,
    ],
    { stdio: 'ignore' },
  );
  program.once('exit', () => rm(portFile, { force: true }));
  const connect = async (): Promise<Browser> => {
    for (;;) {
      const port = Number.parseInt(await readFile(portFile, 'utf8').catch(() => ''), 10);
      if (port) return chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      if (program.exitCode !== null) throw new Error('The bare browser has ended.');
      await sleep(50);
    }
  };
  return { program, connect };
}

export function findPage(browser: Browser, address: string): Page {
  const page = browser
    .contexts()[0]
    ?.pages()
    .find((one) => one.url().includes(address));
  if (!page) throw new Error(`no page at ${address}`);
  return page;
}
