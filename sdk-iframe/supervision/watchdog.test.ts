import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startAuthoringWatchdog, type WatchdogOptions } from './watchdog.ts';

type Options = Partial<WatchdogOptions<string>>;

beforeEach(() => void vi.useFakeTimers({ now: 1e9 }));
afterEach(() => void vi.useRealTimers());

function variable<Value>(value: Value) {
  const set = (next: Value) => {
    value = next;
  };
  return [() => value, set] as const;
}

/** What the watchdog does in ten minutes, as "second action". By default the agent falls silent. */
async function watch(overrides: Options | ((seconds: () => number) => Options)) {
  const startedAt = Date.now();
  const seconds = () => (Date.now() - startedAt) / 1000;
  const actions: string[] = [];
  const note = (action: string) => actions.push(`${seconds()} ${action}`);
  const [isAborted, setAborted] = variable(false);
  const [getStuckDispatched, setStuckDispatched] = variable(false);
  const [getAuthoredEntryFirstSeenAt, setAuthoredEntryFirstSeenAt] = variable(0);
  const [getLast, setLast] = variable<string | null>(null);
  const [getHostFallbackAuthoringInFlight, setHostFallbackAuthoringInFlight] = variable(false);
  const [getHostFallbackAuthoringBlocked, setHostFallbackAuthoringBlocked] = variable(false);
  let deliveries = 0;
  const timer = startAuthoringWatchdog<string>({
    ...{ attemptLabel: 'first', attemptStartedAt: startedAt, appId: 'app', runId: 'run' },
    ...{ intervalMs: 5000, intentStallMs: 60_000, nudgeMs: 20_000, fallbackMs: 120_000 },
    ...{ silenceMs: 150_000, silenceTerminalMs: 180_000, choiceOnlyRun: false },
    ...{ isAborted, getStuckDispatched, setStuckDispatched },
    ...{ getAuthoredEntryFirstSeenAt, setAuthoredEntryFirstSeenAt },
    ...{ getHostFallbackAuthoringInFlight, setHostFallbackAuthoringInFlight },
    ...{ getHostFallbackAuthoringBlocked, setHostFallbackAuthoringBlocked },
    getAuthoredEntryLastFingerprint: getLast,
    setAuthoredEntryLastFingerprint: setLast,
    inputStream: { awaitingInteractiveAsk: false, push: () => note('push') },
    hostAutoDeliver: {
      hasInFlight: () => false,
      getAttempts: () => deliveries,
      runHostDeliver: () => Promise.reject(new Error(`delivery ${++deliveries} broke`)),
    },
    getDoneSent: () => false,
    getChoiceAskCardSeen: () => false,
    getSawAnyTool: () => true,
    getLastMsgAt: () => startedAt,
    getMissingGates: () => ['install'],
    getPreviewCandidate: () => ({}),
    hasAuthoredEntry: () => false,
    getEntryFingerprint: () => 'template',
    getBaselineEntryFingerprint: () => 'template',
    sameEntryFingerprint: Object.is,
    onIntentStall: ({ stallMs }) => note(`intent stall ${stallMs}`),
    onFallbackAuthoringBlocked: () => Promise.reject(new Error('prepare broke')),
    sendAuthoringStall(reason) {
      note(reason);
      setAborted(true);
    },
    emitProgressPhase: (_phase, _text, reason) => note(reason),
    send: (_name, data) => note((data as { kind: string }).kind),
    ...(typeof overrides === 'function' ? overrides(seconds) : overrides),
  });
  await vi.advanceTimersByTimeAsync(600_000);
  clearInterval(timer);
  return actions;
}

test('a silent agent gets four nudges and one reactivation before its run is ended', async () => {
  expect(await watch({})).toEqual([
    ...[20, 40, 60, 80].flatMap((at) => [`${at} authoring_stall_nudge`, `${at} push`]),
    '120 host_fallback_authoring_blocked',
    '150 authoring_silence_reactivation',
    '150 push',
    '180 watchdog_authoring_silence_terminal',
  ]);
});

test('live input restarts the wait, and a tick that throws does not stop the next', async () => {
  const inputAt = Date.now() + 100_000;
  const getMissingGates = vi.fn(() => ['install']).mockThrowOnce(new Error('unreadable'));
  expect(
    await watch({ inputStream: null, getLastUserInputAt: () => inputAt, getMissingGates }),
  ).toEqual(['220 host_fallback_authoring_blocked', '225 watchdog_authoring_silence_terminal']);
});

test('the hour that the computer slept is not counted as silence', async () => {
  const getMissingGates = vi
    .fn(() => ['install'])
    .mockImplementationOnce(() => {
      vi.setSystemTime(Date.now() + 3_600_000);
      return ['install'];
    });
  const [first] = await watch({ getMissingGates });
  expect(first).toBe('3630 authoring_stall_nudge');
});

test.each<[string, Options]>([
  ['keeps sending messages', { getLastMsgAt: () => Date.now() }],
  ['waits for the provider', { getProviderRetryUntilAt: () => Date.now() + 1 }],
  ['waits for the user', { getAwaitingUserInput: () => true }],
  ['has yet to offer its choice', { choiceOnlyRun: true }],
  ['has not begun', { getSawAnyTool: () => false }],
  ['has passed every gate', { getMissingGates: () => [] }],
])('an agent that %s is left alone', async (_name, options) => {
  expect(await watch(options)).toEqual([]);
});

test('an announced action that never comes is reported once', async () => {
  const actions = await watch({ getSawAnyTool: () => false, getHasEmittedNextAction: () => true });
  expect(actions.filter((action) => action.includes('intent'))).toEqual(['60 intent stall 60000']);
});

test('an authored app is delivered once its page has been quiet, twice at most', async () => {
  const actions = await watch((seconds) => ({
    hasAuthoredEntry: () => true,
    // Ends up equal to the baseline, like an edit that changed only a style sheet.
    getEntryFingerprint: () => (seconds() < 15 ? 'draft' : 'template'),
  }));
  expect(actions).toEqual([
    '5 entry_authored',
    '15 entry_authored',
    '30 host_delivery_after_authored_entry',
    '35 host_delivery_after_authored_entry',
  ]);
});
