import type { ChildProcessGone } from '@kivostrell/desktop-runtime/interface';
import { afterEach, expect, test, vi } from 'vitest';
import { connectPorts } from '../core/ports.ts';
import { shellWindowPorts } from './ports.ts';
import { onChildProcessGone } from './recovery-hooks.ts';

const analytics = vi.hoisted(() => ({ trackEvent: vi.fn() }));
vi.mock('../logs/analytics.ts', () => analytics);
afterEach(() => {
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
    acceptDownload: () => undefined,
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
    const disconnect = connectPorts(shellWindowPorts, {
      findAppViews: () => ({ ...manager, handleGpuProcessLoss }),
    });
    onChildProcessGone(gone);
    disconnect();
    const counts = [handleGpuProcessLoss.mock.calls.length, analytics.trackEvent.mock.calls.length];
    expect(counts, JSON.stringify(gone)).toEqual([rebuilds, events]);
  }
  expect(() => onChildProcessGone(gpu)).not.toThrow();
});
