import os from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { PowerWatch } from './power.ts';

test('a corrected clock is no sleep', () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const uptime = vi.spyOn(os, 'uptime').mockReturnValue(100);
  const onResume = vi.fn();
  const power = new PowerWatch();
  power.on('resume', onResume);
  vi.setSystemTime(3_600_000);
  power.check();
  expect(onResume).not.toHaveBeenCalled();
  uptime.mockReturnValue(3700);
  power.check();
  expect(onResume).toHaveBeenCalledTimes(1);
});
