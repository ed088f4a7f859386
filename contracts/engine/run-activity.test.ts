import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ActivitySignal, RunActivityTracker, STALL_THRESHOLD_SEC } from './run-activity.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function track(...signals: ActivitySignal[]) {
  const tracker = new RunActivityTracker();
  tracker.startRun('r');
  for (const signal of signals) tracker.pushSignal({ runId: 'r', ...signal });
  return tracker;
}

test('only a run that waits for its model stalls', () => {
  const tool = { activity: 'tool_start', toolName: 'exec' };
  const cases: [ActivitySignal[], object][] = [
    [[tool, { activity: 'tool_result' }], { kind: 'stalled', elapsedSec: 7 }],
    [[tool], { kind: 'tool_calling', toolName: 'exec' }],
    [
      [tool, { activity: 'tool_result', approvalPending: true }],
      { kind: 'approval_pending', toolName: 'exec' },
    ],
    [[{ activity: 'compaction_start' }, { activity: 'delta' }], { kind: 'compacting' }],
    [
      [{ activity: 'model_fallback', toModel: 'b' }, { activity: 'delta' }],
      { kind: 'writing', toModel: 'b' },
    ],
    [[{ activity: 'agent_error', stopReason: 'limit' }], { kind: 'error', reason: 'limit' }],
  ];
  for (const [signals, activity] of cases) {
    const tracker = track(...signals);
    vi.advanceTimersByTime((STALL_THRESHOLD_SEC + 7) * 1000);
    expect(tracker.getActivity('r')).toMatchObject(activity);
  }
});

test('exactly one heartbeat reports the recovery from a stall', () => {
  const tracker = track();
  const beat = () => tracker.buildHeartbeat('r', 'chat')?.signal;
  const signals = [beat()];
  vi.advanceTimersByTime(STALL_THRESHOLD_SEC * 1000);
  signals.push(beat(), beat());
  tracker.pushSignal({ runId: 'r', activity: 'unknown' });
  signals.push(beat(), beat());
  expect(signals).toEqual(['alive', 'stalled', 'stalled', 'recovered', 'alive']);
});
