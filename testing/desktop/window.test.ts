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
  for (const key of ['Control+=', 'Control+=', 'Control+0'])
    await desktop.shell.keyboard.press(key);
  expect(await levels).toEqual([-0.5, 0, 0.5, 0]);
  await expect.poll(zoom).toBe(full);

  const answers = [5, -10, Number.NaN, 'wide', 0].map((level) => desktop.call('zoomInit', level));
  expect(await Promise.all(answers)).toEqual([true, true, false, false, true]);
});

test('only our own pages reach the main process', async () => {
  const inFrame = await desktop.shell.evaluate(async () => {
    const frame = document.createElement('iframe');
    frame.src = '/index.html?other';
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    const hasBridge = 'desktopAPI' in (frame.contentWindow ?? {});
    frame.remove();
    return hasBridge;
  });
  expect(inFrame).toBe(false);
});
