import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ProcessInfo } from '@kivostrell/desktop-runtime/interface';
import { afterEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { parseVmStatAvailableRatio } from './available-memory.ts';
import { startGpuHealthMonitor } from './gpu-health-monitor.ts';
import { selectWcvHibernationCandidates, type WcvLifecycleItem } from './hibernation-rules.ts';
import { WcvPressureMonitor } from './pressure-monitor.ts';
import { clearThumbnail, readThumbnailDataUrl, runThumbnailGC } from './thumbnails.ts';
import { parseIOAcceleratorRegionCount } from './vmmap.ts';

afterEach(() => vi.useRealTimers());

test('only suspended views are hibernated: the idle ones, then the oldest above the budget', () => {
  const item = (appId: string, kind: WcvLifecycleItem['location']['kind'], hiddenAt?: number) => ({
    appId,
    hasView: kind !== 'hibernated',
    location: { kind, hiddenAt },
  });
  const items = [
    item('shown', 'main-slot', 0),
    item('tab', 'app-window-tab', 0),
    item('background', 'headless', 0),
    item('gone', 'hibernated', 0),
    item('just-left', 'suspended', 99),
    item('recent', 'suspended', 80),
    item('old', 'suspended', 10),
  ];
  const base = { now: 100, hibernateAfterMs: 1_000, budgetHibernateAfterMs: 5, maxLiveViews: 6 };
  const cases = [
    [{}, []],
    [{ hibernateAfterMs: 90 }, ['old']],
    [{ hibernateAfterMs: 90, maxLiveViews: 5 }, ['old']],
    [{ maxLiveViews: 4 }, ['old', 'recent']],
    [{ maxLiveViews: 0 }, ['old', 'recent']],
    [{ maxLiveViews: 5, exemptAppIds: new Set(['old']) }, ['recent']],
  ] as const;
  for (const [policy, expected] of cases) {
    expect(selectWcvHibernationCandidates(items, { ...base, ...policy })).toEqual(expected);
  }
});

test('pressure needs a lasting load or low memory now, and is reported every 5 s at most', async () => {
  vi.useFakeTimers();
  // One entry per second: the load of a page, of the GPU process, and the free memory.
  const run = async (samples: [number, number, number][]) => {
    const events: string[] = [];
    let second = 0;
    const sample = () => samples[second - 1] ?? [0, 0, 1];
    const process = (type: ProcessInfo['type'], cpuPercent: number) =>
      ({ type, cpuPercent, pid: 1, memoryBytes: 0 }) satisfies ProcessInfo;
    const monitor = new WcvPressureMonitor(
      (signals) => events.push(`${second}s ${signals.map(({ kind }) => kind)}`),
      {
        readProcesses: async () => {
          second++;
          return [process('page', sample()[0]), process('gpu', sample()[1]), process('other', NaN)];
        },
        memFreeRatioProvider: () => sample()[2],
      },
    );
    monitor.start();
    monitor.start();
    await vi.advanceTimersByTimeAsync(samples.length * 1_000);
    monitor.stop();
    expect(vi.getTimerCount()).toBe(0);
    return events;
  };
  const repeat = (count: number, ...sample: [number, number, number]) => Array(count).fill(sample);

  expect(await run([...repeat(3, 10, 10, 0.1), ...repeat(2, 400, 400, 0.1)])).toEqual([]);
  expect(await run(repeat(11, 80, 0, 1))).toEqual(['5s cpu', '10s cpu']);
  expect(await run([...repeat(4, 79, 80, 1), [79, 80, 0.09]])).toEqual(['5s gpu,memory']);
});

test('the output of the macOS memory tools is parsed', () => {
  const vmStat = `Mach Virtual Memory Statistics: (page size of 16384 bytes)
Pages free:        15831.
Pages active:     900000.
Pages inactive:   809045.
Pages speculative:  9353.
Pages purgeable:   30239.`;
  expect(parseVmStatAvailableRatio(vmStat, 32 * 2 ** 30)).toBeCloseTo(0.412, 3);
  expect(parseVmStatAvailableRatio(vmStat, 0)).toBeUndefined();
  expect(parseVmStatAvailableRatio('Pages free: 100.', 1_000)).toBeUndefined();

  const plain = 'IOAccelerator 8192K 12\n';
  const graphics = ' IOAccelerator (graphics) 4.1G 108.7M 130,856 see below\n';
  expect(parseIOAcceleratorRegionCount(plain + graphics)).toBe(130_856);
  expect(parseIOAcceleratorRegionCount(plain)).toBeUndefined();
});

test('too many GPU regions hibernate once per episode, and rebuild the views if that fails', async () => {
  vi.useFakeTimers();
  const counts = [40_000, 'timeout', 40_000, 40_000, 30_000, undefined, 40_000] as const;
  const actions: string[] = [];
  let scan = 0;
  const stop = startGpuHealthMonitor({
    findGpuPid: async () => 7,
    countRegions: async () => counts[scan++],
    hibernate: () => {
      actions.push(`${scan} hibernate`);
      throw new Error('a failed pass still counts');
    },
    rebuildViews: () => actions.push(`${scan} rebuild`),
    log: () => {},
  });
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  stop();
  expect(actions).toEqual(['1 hibernate', '3 rebuild', '4 rebuild', '7 hibernate']);
});

test('thumbnails are read from disk and removed with their apps', async () => {
  const folder = join(await useTemporaryUserData(), 'wcv-thumb');
  expect(await runThumbnailGC([])).toEqual({ deleted: [], kept: 0 });
  mkdirSync(folder);
  for (const name of ['a_b.jpg', 'b.jpg', 'c.jpg', 'notes.txt'])
    writeFileSync(join(folder, name), 'x');

  expect(await runThumbnailGC(['a/b', 'b'])).toEqual({ deleted: ['c.jpg'], kept: 2 });
  expect(await readThumbnailDataUrl('b')).toBe('data:image/jpeg;base64,eA==');
  await clearThumbnail('b');
  expect(await readThumbnailDataUrl('b')).toBeNull();
  expect(readdirSync(folder)).toEqual(['a_b.jpg', 'notes.txt']);
});

test('recorded samples are summed up by view count, skipping broken lines', async () => {
  const file = join(await useTemporaryUserData(), 'run.jsonl');
  const line = (wcvCount: number, cpuAggregate: number) =>
    JSON.stringify({
      appType: 'game',
      wcvCount,
      cpuAggregate,
      memoryFreeRatio: cpuAggregate / 200,
    });
  writeFileSync(file, [line(5, 100), '{', line(6, 0), line(7, 1), ''].join('\n'));
  const script = join(import.meta.dirname, '../../../scripts/aggregate-wcv-spike.ts');
  const { stdout } = spawnSync(process.execPath, [script, file], { encoding: 'utf8' });
  expect(stdout).toContain('[load] run.jsonl → 4 samples');
  expect(stdout).toContain(`game::6 (n=2)
  cpu:       p50=50.0% p95=95.0% max=100.0%
  gpu:       p50=?% p95=?% max=?%
  mem free:  p50=25.0% p95=47.5% min=0.0%`);
});
