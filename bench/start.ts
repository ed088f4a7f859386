// From the first process to the painted shell page, against the bare browser that opens the same
// page. Both have a profile that was used before.
// This design misses the goal, because the window frame is a page with processes of its own, which has
// to run before the shell page is requested. Where the time goes, in milliseconds from the start:
//
//                                     ours   bare browser
//   the main process starts a browser  100              0
//   the frame is requested             650
//   the frame is ready                 900
//   the page is requested              950            435
//   the page is ready                 1210            905
//   the page is painted               1370           1005
//
// Asking for the window earlier changes nothing: the browser is still busy with its own start then.
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium } from 'playwright-core';
import { buildInstallation, LAUNCHER } from '../scripts/package/archive.ts';
import { endProgram, findRelay, startProgram, waitFor } from '../testing/desktop-driver.ts';
import { servePages, startBareBrowser } from './bare-browser.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';

/** An attached debugger would slow the start down, so none is attached for this long. */
const undisturbedMs = 2500;

export default function measureStart(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    const { server, address } = await servePages();
    const installation = await buildInstallation(folder, { version: '1.0.0', settings: {} });
    const desktop = (name: string, launcher?: string) => async () => {
      const start = Date.now();
      const { program, relayFile } = startProgram(join(folder, name), { launcher });
      await sleep(undisturbedMs);
      return timeToPaint(program, 'kivoshell', start, async () => {
        const relay = await waitFor(program, () => findRelay(relayFile));
        return chromium.connectOverCDP(relay.address);
      });
    };
    const plain = async () => {
      const start = Date.now();
      const { program, connect } = startBareBrowser(join(folder, 'plain'), address);
      await sleep(undisturbedMs);
      return timeToPaint(program, address, start, connect);
    };
    try {
      const { ratio, details } = await compare(desktop('ours'), plain, 'ms');
      const packaged = await compare(
        desktop('packaged', join(installation, LAUNCHER)),
        plain,
        'ms',
      );
      const [time, baseline] = packaged.details;
      details.push(`packaged: ${packaged.ratio.toFixed(2)}; ${time}, ${baseline}`);
      return { goal: 1.2, ratio, details };
    } finally {
      server.close();
    }
  });
}

/** Milliseconds from `start` to the page's first contentful paint. Ends the program. */
async function timeToPaint(
  program: ChildProcess,
  address: string,
  start: number,
  connect: () => Promise<Browser>,
): Promise<number> {
  try {
    const browser = await connect();
    const pages = () => browser.contexts()[0]?.pages() ?? [];
    const page = await waitFor(
      program,
      () => pages().find((one) => one.url().includes(address)),
      address,
    );
    const paintTime = await page.waitForFunction(() => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      return paint && performance.timeOrigin + paint.startTime;
    });
    const paintedAt = Number(await paintTime.jsonValue());
    await browser.close();
    return paintedAt - start;
  } finally {
    await endProgram(program);
  }
}
