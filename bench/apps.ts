// From the first process to a usable sidebar, with 200 installed apps against none; and the time to
// switch between two open apps. Usable means that the app list has been painted.
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import type { DesktopApi } from '../contracts/ipc/desktop-api.ts';
import { findAppPage, writeApp } from '../testing/app-views.ts';
import {
  endProgram,
  findRelay,
  openDesktop,
  startProgram,
  waitFor,
} from '../testing/desktop-driver.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';

const appCount = 200;
const switchCount = 31;
const switchGoalMs = 50;
/** An attached debugger would slow the start down, so none is attached for this long. */
const undisturbedMs = 2500;
const appIdAt = (index: number) => `app.local.sample-${String(index).padStart(3, '0')}`;

export default function measureApps(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    const [full, empty] = [join(folder, 'full'), join(folder, 'empty')];
    for (let index = 0; index < appCount; index++) {
      const files = {
        'index.html': `<h1>App ${index}</h1>${'<p>Some text of the page.</p>'.repeat(700)}`,
        'icons/icon.svg':
          '<svg viewBox="0 0 24 24"><circle cx="12" cy="12" r="9"/><path d="M8 12h8"/></svg>',
      };
      const manifest = { name: `App ${index}`, icon: { svg: 'icons/icon.svg' } };
      writeApp({ userData: join(full, 'user-data') }, appIdAt(index), files, manifest);
    }
    const switching = await measureSwitching(full);
    const start = await compare(
      () => timeToSidebar(full, appCount),
      () => timeToSidebar(empty, 0),
      'ms',
      9,
    );
    return { goal: 1.15, ratio: start.ratio, details: [...start.details, switching] };
  });
}

async function timeToSidebar(home: string, expectedRows: number): Promise<number> {
  const start = Date.now();
  const { program, relayFile } = startProgram(home);
  try {
    await sleep(undisturbedMs);
    const relay = await waitFor(program, () => findRelay(relayFile));
    const browser = await chromium.connectOverCDP(relay.address);
    const pages = () => browser.contexts()[0]?.pages() ?? [];
    const shell = await waitFor(program, () =>
      pages().find((one) => one.url().includes('kivoshell')),
    );
    await shell.waitForFunction(
      (count) => document.querySelectorAll('[data-app]').length === count,
      expectedRows,
    );
    const mark = await shell.waitForFunction(() => {
      const [painted] = performance.getEntriesByName('app-list-painted');
      return painted && performance.timeOrigin + painted.startTime;
    });
    const paintedAt = Number(await mark.jsonValue());
    await browser.close();
    return paintedAt - start;
  } finally {
    await endProgram(program);
  }
}

/** From the click on a row until the app's view is in the main slot and the next frame starts. */
async function measureSwitching(home: string): Promise<string> {
  const desktop = await openDesktop({ home });
  try {
    const appIds = [appIdAt(0), appIdAt(1)];
    for (const appId of appIds) {
      await desktop.shell.locator(`[data-app="${appId}"]`).click();
      await (await findAppPage(desktop, appId)).getByRole('heading').waitFor();
      await sleep(1500);
    }
    const times: number[] = [];
    for (let turn = 0; turn < switchCount; turn++) {
      times.push(await desktop.shell.evaluate(timeSwitch, appIds[turn % 2] ?? ''));
      await sleep(200);
    }
    const sorted = times.toSorted((one, other) => one - other).map((ms) => ms.toFixed(1));
    const spread = `${sorted[0]} to ${sorted.at(-1)}`;
    return `switching between two open apps: ${sorted[switchCount >> 1]} ms (${spread}; goal ${switchGoalMs} ms)`;
  } finally {
    await desktop.close({ keepsHome: true });
  }
}

/** Runs in the shell page. */
function timeSwitch(appId: string): Promise<number> {
  const { desktopAPI } = globalThis as { desktopAPI?: DesktopApi };
  return new Promise((resolve) => {
    const start = performance.now();
    const stop = desktopAPI?.onAppSurfaceStateChanged?.((state) => {
      if (state.appId !== appId || state.location.kind !== 'main-slot') return;
      stop?.();
      requestAnimationFrame(() => resolve(performance.now() - start));
    });
    document.querySelector<HTMLElement>(`[data-app="${appId}"]`)?.click();
  });
}
