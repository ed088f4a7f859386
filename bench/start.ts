// From the first process to the painted shell page, against the bare browser that opens the same
// page. Both have a profile that was used before.
// The goal is out of reach on this road. The main process needs 0.08 s before it can start the browser,
// and the browser draws the window around our page first, a page with processes of its own (0.15 s).
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { readRelay } from '@kivostrell/desktop-runtime/testing';
import { type Browser, chromium } from 'playwright-core';
import { endProgram, startProgram } from '../testing/desktop-driver.ts';
import { findPage, servePages, startBareBrowser } from './bare-browser.ts';
import { inTurns, type Measured } from './in-turns.ts';
import { inTemporaryFolder } from './sample-app.ts';

/** Long enough for both to have painted; nothing looks at them before, so nothing slows them. */
const settleMs = 2500;
/** Milliseconds since the epoch at which a person saw something. */
const paintTime = `performance.timeOrigin + performance.getEntriesByName('first-contentful-paint')[0].startTime`;

export default function measureStart(): Promise<Measured> {
  return inTemporaryFolder(async (folder) => {
    const { server, address } = await servePages();
    const ours = async () => {
      const start = Date.now();
      const { program, relayFile, output } = startProgram(join(folder, 'ours'));
      await sleep(settleMs);
      // The very first start sets up the profile and takes longer.
      while (!existsSync(relayFile)) {
        if (program.exitCode !== null) throw new Error(`The desktop did not open: ${output()}`);
        await sleep(100);
      }
      const browser = await chromium.connectOverCDP(readRelay(relayFile).address);
      const painted = await readPaint(browser, 'kivoshell');
      await endProgram(program);
      return painted - start;
    };
    const plain = async () => {
      const start = Date.now();
      const { program, connect } = startBareBrowser(join(folder, 'plain'), address);
      await sleep(settleMs);
      const painted = await readPaint(await connect(), address);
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

async function readPaint(browser: Browser, address: string): Promise<number> {
  const time = await findPage(browser, address).evaluate<number>(paintTime);
  await browser.close();
  return time;
}
