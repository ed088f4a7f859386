import type { ChildProcessGone } from '@kivostrell/desktop-runtime/interface';
import { afterEach, expect, test, vi } from 'vitest';
import { provideAppViewManager } from '../core/app-view-access.ts';
import { onChildProcessGone } from './recovery-hooks.ts';

const analytics = vi.hoisted(() => ({ trackEvent: vi.fn() }));
vi.mock('../logs/analytics.ts', () => analytics);
afterEach(() => {
  provideAppViewManager(undefined);
  vi.restoreAllMocks();
});

test('losing the GPU process rebuilds the app views; only a real crash is counted', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const handleGpuProcessLoss = vi.fn();
  const manager = {
    destroyAll() {},
    probeAllLiveWcv() {},
    logDiagnostic() {},
    setShellZoomLevel() {},
    invalidateAppLoadCache() {},
    reloadAppToEntry: async () => false,
    findByWebContentsId: () => undefined,
    destroyView() {},
  };
  const gpu = { type: 'gpu', reason: 'killed', exitCode: 15 } as const;
  const cases: [ChildProcessGone, rebuilds: number, events: number][] = [
    [gpu, 1, 0],
    [{ ...gpu, exitCode: 9 }, 1, 0],
    [{ ...gpu, exitCode: 1 }, 1, 1],
    [{ ...gpu, reason: 'crashed' }, 1, 1],
    [{ ...gpu, type: 'utility', name: 'Network Service' }, 0, 0],
  ];
  for (const [gone, rebuilds, events] of cases) {
    analytics.trackEvent.mockClear();
    handleGpuProcessLoss.mockClear();
    provideAppViewManager({ ...manager, handleGpuProcessLoss });
    onChildProcessGone(gone);
    const counts = [handleGpuProcessLoss.mock.calls.length, analytics.trackEvent.mock.calls.length];
    expect(counts, JSON.stringify(gone)).toEqual([rebuilds, events]);
  }
  provideAppViewManager(undefined);
  expect(() => onChildProcessGone(gpu)).not.toThrow();
});
