import { type EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop?.close());

const zoom = () => desktop.shell.evaluate(() => Number((outerWidth / innerWidth).toFixed(2)));

test('the menu and its keys zoom the shell in steps, within limits', async () => {
  const levels: Promise<unknown> = desktop.shell.evaluate(
    () =>
      new Promise((resolve) => {
        const levels: number[] = [];
        const { desktopAPI } = globalThis as unknown as {
          desktopAPI: { onZoomLevel(listener: (level: number) => void): () => void };
        };
        const stop = desktopAPI.onZoomLevel((level) => {
          levels.push(level);
          if (levels.length < 4) return;
          stop();
          resolve(levels);
        });
      }),
  );
  const full = await zoom();
  await desktop.frame.getByRole('menubar').getByText('View').click();
  await desktop.frame.getByText('Zoom Out').click();
  await expect.poll(zoom).toBeLessThan(full);
  const stored = () => desktop.shell.evaluate(() => localStorage.getItem('kivostrell:zoom-level'));
  await expect.poll(stored).toBe('-0.5');
  for (const key of ['Control+=', 'Control+=', 'Control+0'])
    await desktop.shell.keyboard.press(key);
  expect(await levels).toEqual([-0.5, 0, 0.5, 0]);
  await expect.poll(zoom).toBe(full);

  const answers = [5, -10, Number.NaN, 'wide', 0].map((level) => desktop.call('zoomInit', level));
  expect(await Promise.all(answers)).toEqual([true, true, false, false, true]);
});

test('nothing but the shell page itself reaches the main process', async () => {
  const { shell } = desktop;
  const own = new URL(shell.url());
  const foreign = createServer((request, response) => {
    const isLeading = request.url === '/to-shell';
    response.writeHead(isLeading ? 302 : 200, {
      'content-type': 'text/html',
      ...(isLeading ? { location: own.href } : {}),
    });
    response.end('<p>foreign</p>');
  }).listen(0, '127.0.0.1');
  await once(foreign, 'listening');
  const outside = `http://127.0.0.1:${(foreign.address() as AddressInfo).port}`;

  const frames: Record<string, string> = {
    'the same page': own.pathname,
    'another host of ours': `https://x.${own.host}${own.pathname}`,
    'a page made by a script': 'blob',
    'an empty page': 'about:blank',
    'a foreign page': outside,
    'a foreign page that leads to ours': `${outside}/to-shell`,
  };
  const before = shell.frames().length;
  await shell.evaluate(async (frames) => {
    const text = new Blob(['<p>made</p>'], { type: 'text/html' });
    const loads = Object.entries(frames).map(([name, address]) => {
      const frame = document.createElement('iframe');
      frame.name = name;
      frame.src = address === 'blob' ? URL.createObjectURL(text) : address;
      const isLoaded = new Promise((resolve) => frame.addEventListener('load', resolve));
      document.body.append(frame);
      return isLoaded;
    });
    await Promise.all(loads);
  }, frames);
  const found = await Promise.all(
    shell
      .frames()
      .map(async (frame) => [frame.name(), await frame.evaluate(() => 'desktopAPI' in globalThis)]),
  );
  expect(found.length).toBe(before + Object.keys(frames).length);
  expect(found.filter(([, hasBridge]) => hasBridge)).toEqual([['', true]]);

  const opened = await shell.evaluate((url) => {
    const popup = window.open(url);
    location.href = `${url}/away`;
    return Boolean(popup && 'desktopAPI' in popup);
  }, outside);
  expect(opened).toBe(false);
  // A link out of the page opens in the user's browser; the page itself stays loaded.
  await expect
    .poll(() => desktop.asked())
    .toContainEqual({ surface: 'open-external', options: `${outside}/` });
  await shell.evaluate((url) => fetch(url, { mode: 'no-cors' }).then(() => {}), outside);
  expect(shell.url()).toBe(own.href);
  const left = shell.waitForURL(/^blob:/);
  await shell.evaluate(() => {
    location.href = URL.createObjectURL(new Blob(['<p>made</p>'], { type: 'text/html' }));
  });
  await left;
  await expect.poll(() => shell.url()).toBe(own.href);
  foreign.close();
});

test('the shell page comes back after it has crashed', async () => {
  const { shell, address } = desktop;
  const session = await shell.context().newCDPSession(shell);
  const crashed = once(shell as unknown as EventEmitter, 'crash');
  session.send('Page.crash').catch(() => {});
  await crashed;
  // Playwright never recovers a page that it saw crashed, so each attempt uses a new connection.
  // One that begins too early hangs, so it gets a limit, which grows for a slow machine.
  let attempts = 0;
  const countParts = async () => {
    const browser = await chromium.connectOverCDP(address, { timeout: 2000 * ++attempts });
    try {
      const pages = browser.contexts()[0]?.pages() ?? [];
      const found = pages.find((page) => page.url() === shell.url());
      return (await found?.locator('#root > *').count()) ?? 0;
    } finally {
      await browser.close();
    }
  };
  await expect.poll(countParts).toBeGreaterThan(0);
});
