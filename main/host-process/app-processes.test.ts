import { tmpdir } from 'node:os';
import { expect, onTestFinished, test } from 'vitest';
import { AppProcesses } from './app-processes.ts';
import type { ReadyCondition } from './ready-probe.ts';

const shell = (line: string) => ({
  command: 'sh',
  args: ['-c', line],
  cwd: tmpdir(),
  env: process.env,
});

function setUp() {
  const processes = new AppProcesses('app');
  onTestFinished(() => processes.end());
  const events: unknown[] = [];
  return { processes, events, send: (_name: string, data: unknown) => void events.push(data) };
}

test.each<[string, ReadyCondition, object]>([
  ['echo "[[up" >&2; sleep 300', { stdout_regex: '[[up' }, { outcome: 'stdout_regex' }],
  ['head -c 999999 /dev/zero; echo up; sleep 300', { stdout_regex: 'up' }, { ok: true }],
  ['sleep 300', { port_check: 1, timeout_ms: 100 }, { error: 'READY_TIMEOUT' }],
  ['exit 127', { stdout_regex: 'up' }, { error: 'READY_PROC_EXITED_code=127' }],
])('the readiness of a daemon that runs `%s`', async (line, condition, expected) => {
  const { processes, events, send } = setUp();
  await processes.startDaemon('daemon', shell(line), send, condition);
  await expect.poll(() => events).toContainEqual(expect.objectContaining(expected));
});

test('a stream reports a failed start, a closed input and the end of its time', async () => {
  const { processes, events, send } = setUp();
  await processes.startStream({ ...shell(''), command: 'no-such-program' }, send).ended;
  expect(events.splice(0)).toMatchObject([{ type: 'spawn_error', code: 'ENOENT', end: true }]);

  const deaf = processes.startStream(shell('exec <&-; echo closed; sleep 300'), send);
  await expect.poll(() => events).toHaveLength(1);
  expect(await deaf.write('text')).toBe(false);
  expect(events.splice(0).at(-1)).toMatchObject({ type: 'stdin_error', end: false });

  await processes.startStream(shell('sleep 300'), send, 1).ended;
  expect(events).toContainEqual(expect.objectContaining({ exitCode: 128, signal: 'SIGTERM' }));
});

test('what a program leaves in the background keeps the app busy; an ended app starts nothing', async () => {
  const { processes } = setUp();
  expect(await processes.run(shell('sleep 300 & echo left'), 60_000)).toMatchObject({ ok: true });
  expect(processes.isBusy).toBe(true);
  await processes.end();
  expect(processes.isBusy).toBe(false);
  expect(() => processes.run(shell('true'), 60_000)).toThrow('closed');
});
