// From the first process to the painted shell page, against the bare browser that opens the same
// page. Both have a profile that was used before.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { readRelay } from '@kivostrell/desktop-runtime/testing';
import { chromium } from 'playwright-core';
import { endProgram, startProgram } from '../testing/desktop-driver.ts';
import { inTurns, type Measured } from './in-turns.ts';
import { inTemporaryFolder } from './sample-app.ts';

/** Long enough for both to have painted; nothing looks at them before, so nothing slows them. */
const settleMs = 2500;
const pages = new URL('../build/pages/', import.meta.url).pathname;
const types: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
};
/** Milliseconds since the epoch at which a person saw something. */
const paintTime = `performance.timeOrigin + performance.getEntriesByName('first-contentful-paint')[0].startTime`;

export default function measureStart(): Promise<Measured> {
  return inTemporaryFolder(async (folder) => {
    const server = createServer(async (request, response) => {
      const file = join(pages, request.url ?? '');
      const content = await readFile(file).catch(() => undefined);
      response.writeHead(content ? 200 : 404, {
        'content-type': types[extname(file)] ?? 'font/woff2',
      });
      response.end(content);
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/index.html`;

    const ours = async () => {
      const start = Date.now();
      const { program, relayFile } = startProgram(join(folder, 'ours'));
      await sleep(settleMs);
      // The very first start sets up the profile and takes longer.
      while (!existsSync(relayFile)) await sleep(100);
      const painted = await readPaint(readRelay(relayFile).address, 'kivoshell');
      await endProgram(program);
      return painted - start;
    };
    const plain = async () => {
      const start = Date.now();
      const program = spawn(
        findBrowser(),
        [
          `--user-data-dir=${join(folder, 'plain')}`,
          '--headless=new',
          '--remote-debugging-port=0',
          ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
          address,
        ],
        { stdio: 'ignore' },
      );
      await sleep(settleMs);
      const port = (await readFile(join(folder, 'plain', 'DevToolsActivePort'), 'utf8')).split(
        '\n',
      )[0];
      const painted = await readPaint(`http://127.0.0.1:${port}`, address);
      await endProgram(program);
      return painted - start;
    };
    try {
      return { goal: 1.2, ...(await inTurns(ours, plain, 'ms')) };
    } finally {
      server.close();
    }
  });
}

async function readPaint(endpoint: string, address: string): Promise<number> {
  const browser = await chromium.connectOverCDP(endpoint);
  const page = browser
    .contexts()[0]
    ?.pages()
    .find((one) => one.url().includes(address));
  if (!page) throw new Error(`no page at ${address}`);
  const time = await page.evaluate<number>(paintTime);
  await browser.close();
  return time;
}
