import { afterAll, beforeAll, expect, test } from 'vitest';
import { openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { installApp } from '../tool-servers.ts';

let desktop: OpenDesktop;
beforeAll(async () => {
  // Emulated focus also makes every page count as visible.
  desktop = await openDesktop();
});
afterAll(() => desktop?.close());

const placeOf = async (appId: string) => {
  const state = (await desktop.call('appViewGetSurfaceState', appId)) as {
    location: { kind: string };
  } | null;
  return state?.location.kind;
};

test('a hidden timer keeps time while another app is installed and woken, and that one goes again', async () => {
  // The browser slows down those timers first whose time falls on its own.
  const script = `const counts = Array(20).fill(0);
    counts.forEach((_, at) => setTimeout(() => setInterval(() => counts[at]++, 1000), at * 50));`;
  writeApp(desktop, 'app.local.timer', {
    'index.html': `<h1>Timer</h1><script>${script}</script>`,
  });
  writeApp(desktop, 'app.local.front', { 'index.html': 'Front' });
  const timer = await openApp(desktop, 'app.local.timer');
  await openApp(desktop, 'app.local.front');
  await expect.poll(() => timer.evaluate('document.visibilityState')).toBe('hidden');
  const read = () => timer.evaluate<number[]>('[performance.now() / 1000, ...counts]');
  const before = await read();

  const sleeper = 'app.local.sleeper';
  const triggers = [{ type: 'schedule', intervalSec: 60 }];
  const handlers = { format_version: 2, tools: [], wake: { triggers } };
  await installApp(desktop, {
    manifest: { id: sleeper, capabilities: ['background:wake'] },
    files: { 'handlers.json': JSON.stringify(handlers) },
  });
  const installedAt = performance.now();
  await expect.poll(() => performance.now() - installedAt).toBeGreaterThan(50_000);
  await expect.poll(() => placeOf(sleeper)).toBe('headless');
  await expect.poll(() => placeOf(sleeper)).toBe('hibernated');

  const after = await read();
  const [seconds = 0, ...ticks] = after.map((value, at) => value - (before[at] ?? 0));
  // For more than a minute: after that, it slows them all down.
  expect(seconds).toBeGreaterThan(60);
  expect(Math.min(...ticks)).toBeGreaterThan(seconds * 0.95 - 1);
});
