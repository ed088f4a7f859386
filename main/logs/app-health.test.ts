import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { AppHealthStatus } from '../../contracts/log-events.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir, resolveAppDir, resolveAppLogPath } from '../app-home/app-paths.ts';
import { AppHealthMonitor } from './app-health.ts';
import { healthFrom } from './health-rules.ts';

const now = Date.parse('2026-05-20T12:00:00.000Z');
const hour = 3_600_000;

function fold(count: number | undefined, age: number, event_type = 'promise_rejection'): string {
  const seen = new Date(now - age).toISOString();
  const sample = { message: `${count} times` };
  return JSON.stringify({
    event_type,
    signature: 's',
    count,
    first_seen: seen,
    last_seen: seen,
    sample,
  });
}

test("recent errors determine an app's health", () => {
  const cases: [string, string[], [AppHealthStatus, number, number, number]][] = [
    ['two', [fold(1, 0), fold(undefined, 0)], ['healthy', 2, 2, 0]],
    ['three', [fold(1, 0), fold(2, hour - 1), '{"torn'], ['degraded', 3, 3, 0]],
    ['a flood', [fold(12, hour / 2)], ['crashed', 12, 12, 0]],
    ['an hour ago', [fold(12, hour), fold(9, 24 * hour)], ['healthy', 0, 12, 0]],
    ['crashes', [fold(5, hour, 'js_error'), fold(4, hour, 'js_error')], ['healthy', 0, 9, 1]],
    [
      'long ago in the file',
      [fold(50, 0), ...Array(500).fill(fold(1, 25 * hour))],
      ['healthy', 0, 0, 0],
    ],
    ['no folds', ['{"event_type":"js_error","count":20}', '[]'], ['healthy', 0, 0, 0]],
  ];
  for (const [name, lines, [status, errorCount1h, errorCount24h, crashCount]] of cases) {
    const health = healthFrom(`${lines.join('\n')}\n`, now);
    expect(health, name).toMatchObject({ status, errorCount1h, errorCount24h, crashCount });
    expect(health.lastError !== undefined, name).toBe(name !== 'no folds');
  }
});

afterEach(() => void vi.useRealTimers());

test('a burst of errors causes one recompute, and only status changes are reported', async () => {
  await useTemporaryUserData();
  vi.useFakeTimers({ now, toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const monitor = new AppHealthMonitor();
  const emitted: string[] = [];
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  monitor.onStatusChange(() => {
    throw new Error('broken listener');
  });
  monitor.onStatusChange(({ previous, current }) => emitted.push(`${previous} → ${current}`));

  // Without a log there is no health record, and no container is created.
  expect(await monitor.recomputeNow('app')).toBeNull();
  expect(await monitor.read('app')).toBeNull();
  await expect(readdir(getAppContainerDir('app'))).rejects.toThrow('ENOENT');

  await mkdir(getAppContainerDir('app'), { recursive: true });
  const log = resolveAppLogPath('app', 'runtime-errors');
  for (const count of [1, 3, 3, 20, 1]) {
    await writeFile(log, fold(count, 0));
    monitor.scheduleRecompute('app');
    vi.advanceTimersByTime(4_999);
    monitor.scheduleRecompute('app');
    await monitor.flushAll();
    expect(vi.getTimerCount()).toBe(0);
  }
  expect(emitted).toEqual(['healthy → degraded', 'degraded → crashed', 'crashed → healthy']);
  const stored = await readFile(join(resolveAppDir('app'), 'app-health.json'), 'utf8');
  expect(stored).toBe(JSON.stringify(await monitor.read('app'), null, 2));
  warn.mockRestore();
});

test('a flat app keeps its health beside its page and gets no branch record', async () => {
  await useTemporaryUserData();
  const container = getAppContainerDir('flat');
  await mkdir(container, { recursive: true });
  await writeFile(join(container, 'index.html'), 'page');
  await writeFile(resolveAppLogPath('flat', 'runtime-errors'), fold(1, 0));
  const monitor = new AppHealthMonitor();
  expect(await monitor.recomputeNow('flat')).toEqual(await monitor.read('flat'));
  expect((await readdir(container)).sort()).toEqual([
    'app-health.json',
    'index.html',
    'runtime-errors.jsonl',
  ]);
});
