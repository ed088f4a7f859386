import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { endAllTrees } from '@kivostrell/node-kit/process-tree';
import { expect, onTestFinished, test, vi } from 'vitest';
import { callAsShell } from '../../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { resolveAppDir } from '../../app-home/app-paths.ts';
import * as mainWindow from '../../core/main-window.ts';
import { runOpContext } from '../runs/run-scope.ts';
import { beginWritingRun } from '../runs/writing-run.ts';
import { registerCommandApprovalIPC } from './command-approval.ts';
import { createExecProvider } from './exec-provider.ts';
import { blockedArgumentRule, hasChatHardDeny } from './exec-rules.ts';
import { buildShellInvocation, createTerminalProvider } from './terminal-provider.ts';

// Shells would add a warning of a locale that is not installed.
process.env.LC_ALL = 'C';

const inChat = <T>(work: () => T) => runOpContext.run({ op: 'chat' }, work);
/** A killed process remains a zombie until it is reaped, so check its state rather than its pid. */
const isRunning = (pid: number) =>
  /^[^Z]/.test(
    spawnSync('ps', ['-o', 'state=', '-p', String(pid)])
      .stdout.toString()
      .trim(),
  );

const timeout = 55_555;
/** Lets a test run out `timeout` once its program is ready, however long that takes. */
function interceptTimeout(): () => void {
  const timers = vi.spyOn(globalThis, 'setTimeout');
  onTestFinished(() => timers.mockRestore());
  return () => timers.mock.calls.find(([, ms]) => ms === timeout)?.[0]();
}

test('destructive commands are refused based on their arguments', () => {
  const blocked: [string, string[], string | undefined][] = [
    ['node', ['-e', '1'], '/^-e$/'],
    ['npm', ['install', '-g', 'x'], '/^-g$/'],
    ['git', ['reset', '--hard', 'HEAD'], '/^reset\\s+--hard/'],
    ['git', ['push', 'origin', 'main'], undefined],
    ['constructor', ['-e'], undefined],
  ];
  for (const [program, args, rule] of blocked) {
    expect(blockedArgumentRule(program, args)?.toString(), `${program} ${args}`).toBe(rule);
  }
  const catastrophic: [string, string[], boolean][] = [
    ['rm', ['-r', '-f', '/'], true],
    ['rm', ['-R', '~/'], true],
    ['rm', ['--recursive', 'C:\\*'], true],
    ['rm', ['-rf', './dist'], false],
    ['rm', ['--force', '/'], false],
    ['dd', ['if=x', 'of=/dev/sda'], true],
    ['dd', ['of=disk.img'], false],
    ['mkfs.ext4', [], true],
  ];
  for (const [program, args, isDenied] of catastrophic) {
    expect(hasChatHardDeny(program, args) !== undefined, `${program} ${args}`).toBe(isDenied);
  }
});

test('in a chat any program runs without code-injecting variables, and spawn errors become results', async () => {
  vi.stubEnv('LD_PRELOAD', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { exec } = createExecProvider();
  const print = ['-c', 'echo "$LD_PRELOAD|$Node_Options|$A"; exit 3'];
  const env = { Node_Options: 'x', A: 'é' };
  expect(await inChat(() => exec('sh', print, { env }))).toEqual({
    stdout: '||é\n',
    stderr: '',
    exitCode: 3,
  });
  expect(await inChat(() => exec('no-such-program', []))).toEqual({
    stdout: '',
    stderr: 'spawn no-such-program ENOENT',
    exitCode: 1,
  });
  const cannotStart: [args: string[], cwd: string, reason: string][] = [
    [['a\0b'], '.', 'null bytes'],
    [[], import.meta.filename, 'ENOTDIR'],
  ];
  for (const [args, cwd, reason] of cannotStart) {
    expect(await inChat(() => exec('echo', args, { cwd }))).toEqual({
      stdout: '',
      stderr: expect.stringContaining(reason),
      exitCode: 1,
      isRefused: true,
    });
  }
});

/** A window whose user sees the requests and answers the latest. */
function openWindow() {
  const requests: { reqId: string; displayLine: string }[] = [];
  vi.spyOn(mainWindow, 'getMainWindow').mockReturnValue({
    on: () => () => {},
    page: {
      sendToAllFrames: (channel: string, request: (typeof requests)[number]) =>
        channel === 'command-approval:request' && requests.push(request),
    },
  } as never);
  onTestFinished(() => void vi.restoreAllMocks());
  const answer = (decision: string) =>
    callAsShell('command-approval:respond', { reqId: requests.at(-1)?.reqId, decision });
  return { requests, answer };
}
registerCommandApprovalIPC();

test('work on an app prompts for unknown programs, one at a time', async () => {
  const { requests, answer } = openWindow();
  const { exec } = createExecProvider();
  const first = exec('/bin/echo', ['a\nb', '\u2067']);
  const second = exec('expr', ['1']);
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  expect(requests[0]?.displayLine).toBe('/bin/echo a\ufffdb \ufffd');
  await answer('session');
  expect(await first).toMatchObject({ stdout: 'a\nb \u2067\n', exitCode: 0 });
  await vi.waitFor(() => expect(requests).toHaveLength(2));
  await answer('always');
  expect(await second).toMatchObject({ stderr: 'Command denied by user', exitCode: 1 });
  expect(await answer('once')).toEqual({ ok: false, error: 'unknown reqId' });
  expect(await exec('echo', ['again'])).toMatchObject({ stdout: 'again\n' });
  expect(requests).toHaveLength(2);
});

test('silence allows nothing, but is no refusal, and the run asks no more', async () => {
  const { requests } = openWindow();
  const { exec } = createExecProvider();
  const timers = vi.spyOn(globalThis, 'setTimeout');
  const inRepair = { op: 'debug' };
  const stderr = expect.stringContaining('Nobody');
  const unanswered = { stdout: '', stderr, exitCode: 1, isRefused: true };
  const first = runOpContext.run(inRepair, () => exec('expr', ['1']));
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  await callAsShell('command-approval:shown', requests[0]?.reqId);
  timers.mock.calls.findLast(([, ms]) => ms === 60_000)?.[0]();
  expect(await first).toEqual(unanswered);
  const second = runOpContext.run(inRepair, () => exec('factor', ['6']));
  expect(await second).toEqual(unanswered);
  expect(requests).toHaveLength(1);
});

test('a command whose run is stopped is not asked about any more, and does not run', async () => {
  const made = join(await useTemporaryUserData(), 'made');
  const { requests, answer } = openWindow();
  const appId = 'app.local.stopped';
  const appDir = resolveAppDir(appId);
  mkdirSync(appDir, { recursive: true });
  const stop = new AbortController();
  const work = await beginWritingRun(appId, 'run', stop);
  const result = runOpContext.run({ op: 'update', appId, work }, () =>
    createExecProvider().exec('touch', [made], { cwd: appDir }),
  );
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  stop.abort();
  await work.settle('roll-back');
  expect(await result).toMatchObject({ exitCode: 1 });
  expect(await answer('once')).toEqual({ ok: false, error: 'unknown reqId' });
  expect(existsSync(made)).toBe(false);
});

test('a program that ignores SIGTERM does not delay the result and is killed anyway', async () => {
  const folder = await useTemporaryUserData();
  const pidFile = join(folder, 'pid');
  const script = `trap '' TERM; sh -c 'trap "" TERM; echo $$ > ${pidFile}; while :; do sleep 0.1; done' & wait; wait`;
  const reachTimeout = interceptTimeout();
  const result = inChat(() => createExecProvider().exec('sh', ['-c', script], { timeout }));
  const pid = await vi.waitUntil(
    () => existsSync(pidFile) && Number(readFileSync(pidFile, 'utf8')),
  );
  reachTimeout();
  expect((await result).exitCode).toBe(1);
  expect(isRunning(pid)).toBe(true);
  endAllTrees();
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false));
});

test('a program that goes on after reaching the output limit exactly is stopped', async () => {
  const limit = 10 * 1024 * 1024;
  const flood = ['-c', `head -c ${limit} /dev/zero; sleep 0.1; yes`];
  const { exec } = createExecProvider();
  const { stdout, exitCode } = await inChat(() => exec('sh', flood, { timeout: 600_000 }));
  expect([stdout.length, exitCode]).toEqual([limit, 1]);
});

test('background output is delivered once, in whole characters, and the process ends on shutdown', async () => {
  const terminal = createTerminalProvider(() => undefined);
  const { sessionId, pid } = await terminal.spawn(
    `printf '\\344\\270'; sleep 0.1; printf '\\255'; echo err >&2; read line; echo "got $line"; sleep 60`,
  );
  let received = '';
  const collect = async () => {
    received += (await terminal.poll(sessionId)).newOutput;
    return received;
  };
  await vi.waitFor(async () => expect(await collect()).toContain('err'));
  await terminal.writeStdin(sessionId, 'it\n');
  await vi.waitFor(async () => expect(await collect()).toContain('got it'));
  expect(received.replace('err\n', '')).toBe('中got it\n');
  expect(await terminal.readLog(sessionId)).toEqual({
    output: '中got it\n\n[stderr]\nerr\n',
    totalLines: 5,
  });
  endAllTrees();
  await vi.waitFor(async () => {
    expect(await terminal.poll(sessionId)).toMatchObject({ status: 'exited' });
  });
  expect(() => process.kill(pid, 0)).toThrow();
});

test('an ended background command gives its exit code', async () => {
  const terminal = createTerminalProvider(() => undefined);
  const { sessionId } = await terminal.spawn('exit 3');
  await vi.waitFor(async () => {
    expect(await terminal.poll(sessionId)).toMatchObject({ status: 'exited', exitCode: 3 });
  });
  expect(await terminal.listProcesses()).toMatchObject([{ sessionId, exitCode: 3 }]);
});

test('a command line that times out is killed and reported', async () => {
  const terminal = createTerminalProvider(() => undefined);
  const marker = join(await useTemporaryUserData(), 'begun');
  const reachTimeout = interceptTimeout();
  const result = terminal.execute(`echo begun; touch ${marker}; sleep 60`, { timeout });
  await vi.waitUntil(() => existsSync(marker));
  // Two turns of the event loop include a complete poll for the output.
  for (const _ of [1, 2]) await new Promise(setImmediate);
  reachTimeout();
  expect(await result).toMatchObject({ stdout: 'begun\n', stderr: '\n[timeout]', exitCode: 124 });
});

test('a server left running by a command line is killed on shutdown', async () => {
  const terminal = createTerminalProvider(() => undefined);
  const { stdout } = await terminal.execute('sleep 60 > /dev/null 2>&1 & echo $!');
  expect(isRunning(Number(stdout))).toBe(true);
  endAllTrees();
  await vi.waitFor(() => expect(isRunning(Number(stdout))).toBe(false));
});

test('PowerShell and Python print UTF-8', async () => {
  for (const kind of ['pwsh', 'powershell'] as const) {
    const { args } = buildShellInvocation({ kind, program: kind }, 'dir');
    expect(args.at(-1)).toMatch(/OutputEncoding = .*UTF8.*; dir$/);
  }
  const { stdout } = await createTerminalProvider(() => undefined).execute('echo "$PYTHONUTF8"');
  expect(stdout).toBe('1\n');
});

test('allowlist names are case-sensitive', () => {
  const { isAllowed } = createExecProvider();
  const commands = ['/usr/bin/git', 'git.EXE', './Git.exe'];
  expect(commands.filter((command) => isAllowed?.(command, { op: 'update' }))).toEqual([
    '/usr/bin/git',
    'git.EXE',
  ]);
});
