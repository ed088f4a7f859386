// The agent's snapshot and click by ref, against Playwright's `ariaSnapshot` and `click`, on one page
// with 5,000 elements. Ours includes attaching the debugger, and lists every element.
import { join } from 'node:path';
import { startDesktop } from '@kivostrell/desktop-runtime';
import { readRelay } from '@kivostrell/desktop-runtime/testing';
import { chromium } from 'playwright-core';
import { click, OBSERVE_MS } from '../main/browser-provider/page-actions.ts';
import { drivePage } from '../main/browser-provider/page-driver.ts';
import {
  captureBrowserSnapshot,
  snapshotToKivoAgentResult,
} from '../main/browser-provider/snapshot.ts';
import { startBrowserSite } from '../testing/browser-site.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';

const ELEMENTS = 5000;
/** The last button: a ref is found by counting from the start of the page. */
const target = { label: `Item ${ELEMENTS - 1}`, ref: `ref_${ELEMENTS + 1}` };

export default function measureBrowser(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    const site = await startBrowserSite();
    const testRelayFile = join(folder, 'relay.json');
    const desktop = startDesktop({
      name: 'Benchmark',
      profileFolder: join(folder, 'profile'),
      headless: true,
      testRelayFile,
      exit: () => {},
      messages: { call: () => undefined, send: () => {} },
    });
    try {
      const url = `${site.url}/many?count=${ELEMENTS}`;
      const { page } = desktop.createWindow({ bounds: { width: 1280, height: 820 } });
      await page.load(url);
      const browser = await chromium.connectOverCDP(readRelay(testRelayFile).address);
      const samePage = browser
        .contexts()[0]
        ?.pages()
        .find((one) => one.url() === url);
      if (!samePage) throw new Error('Playwright does not see the page');

      const timeSnapshot = (take: () => Promise<string>) =>
        time(take, async (text) => text.includes(target.label));
      const snapshots = await compare(
        () =>
          timeSnapshot(async () => {
            const taken = await drivePage(page, {}, (driver) =>
              captureBrowserSnapshot(driver, ELEMENTS + 1),
            );
            return snapshotToKivoAgentResult(taken).snapshot;
          }),
        () => timeSnapshot(() => samePage.locator('body').ariaSnapshot()),
        'ms per snapshot',
      );

      const timeClick = async (perform: () => Promise<unknown>) => {
        await page.run("document.title = ''");
        return time(perform, async () => (await page.run('document.title')) === target.label);
      };
      const clickRef = () => drivePage(page, {}, (driver) => click(driver, { ref: target.ref }));
      const clicks = await compare(
        async () => (await timeClick(clickRef)) - OBSERVE_MS,
        () => timeClick(() => samePage.locator('button:last-child').click()),
        'ms per click',
      );
      const ratios = `snapshot ${snapshots.ratio.toFixed(2)}, click ${clicks.ratio.toFixed(2)} (without its fixed wait of ${OBSERVE_MS} ms)`;
      const details = [...snapshots.details, ...clicks.details, ratios];
      return { goal: 1, ratio: Math.max(snapshots.ratio, clicks.ratio), details };
    } finally {
      await desktop.quit();
      site.close();
    }
  });
}

async function time<T>(work: () => Promise<T>, hasWorked: (result: T) => Promise<boolean>) {
  const start = performance.now();
  const result = await work();
  const elapsedMs = performance.now() - start;
  if (!(await hasWorked(result))) throw new Error('the measured step did not do its work');
  return elapsedMs;
}
