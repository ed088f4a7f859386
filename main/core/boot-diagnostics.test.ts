import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readDevInstanceInfo } from './developer-instance.ts';

const moduleUrl = new URL('./boot-diagnostics.ts', import.meta.url).href;
let userData: string;
let logs: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'boot-'));
  logs = join(userData, 'logs');
});
afterEach(() => rmSync(userData, { recursive: true }));

/** The module belongs to the first instant of a process, so each case gets one. */
function runProgram(body: string, userDataDir = userData) {
  const program = `const boot = await import(${JSON.stringify(moduleUrl)});\n${body}`;
  return spawnSync(process.execPath, ['--input-type=module', '-e', program], {
    encoding: 'utf8',
    env: { ...process.env, KIVOSTRELL_USER_DATA_DIR: userDataDir },
  });
}

test('errors are recorded and do not end the process; quit requests name their caller', () => {
  const run = runProgram(`
    boot.initializeBootDiagnostics();
    const listeners = {};
    const app = { async quit() {}, on(name, listener) { listeners[name] = listener; } };
    boot.installQuitTracing(app);
    boot.installQuitTracing(app);
    function menuQuit() { app.quit(); }
    menuQuit();
    listeners['before-quit']();
    listeners['will-quit']();
    setTimeout(() => { throw new TypeError('thrown late'); });
    setTimeout(() => Promise.reject({ code: 7 }), 5);
    setTimeout(() => boot.bootLog('still alive'), 20);
  `);
  expect([run.status, run.stdout]).toEqual([0, '']);
  const log = readFileSync(join(logs, 'boot.log'), 'utf8');
  const entries = log.split(/^\[[^\]]+Z\] /m).slice(1);
  const expected = [
    /^\[INFO\] boot-diagnostics initialized — \{"pid":\d+,/,
    /^\[WARN\] quit requested, code 0\n.*\n +at menuQuit/,
    /^\[WARN\] event: before-quit \(defaultPrevented=false\)/,
    /^\[WARN\] event: will-quit/,
    /^\[ERROR\] uncaughtException — TypeError: thrown late\n/,
    /^\[ERROR\] unhandledRejection — \{"code":7\}/,
    /^\[INFO\] still alive/,
    /^\[ERROR\] process exit, code 0/,
    /^\[WARN\] event: quit exitCode=0/,
  ];
  expect(entries).toHaveLength(expected.length);
  for (const [index, pattern] of expected.entries()) expect(entries[index]).toMatch(pattern);
});

test('the program lives on quietly when nobody reads its console any more', async () => {
  const program = `const boot = await import(${JSON.stringify(moduleUrl)});
    setTimeout(() => ['one', 'two', 'three'].forEach((text) => boot.bootLog(text, 'ERROR')), 100);
    setTimeout(() => {}, 300);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    env: { ...process.env, KIVOSTRELL_USER_DATA_DIR: userData, KIVOSTRELL_VERBOSE: '1' },
  });
  child.stdout.destroy();
  child.stderr.destroy();
  expect(await once(child, 'exit')).toEqual([0, null]);
  const log = readFileSync(join(logs, 'boot.log'), 'utf8');
  expect(log.match(/\[ERROR\] .*/g)).toEqual([
    '[ERROR] one',
    '[ERROR] two',
    '[ERROR] three',
    '[ERROR] process exit, code 0',
  ]);
});

test('a log above 2 MiB is rotated at the start, with three old files', () => {
  mkdirSync(logs);
  const limit = 2 * 1024 * 1024;
  for (const [name, text] of [
    ['boot.log', 'x'.repeat(limit)],
    ['boot.log.1', 'one'],
    ['boot.log.2', 'two'],
    ['boot.log.3', 'three'],
  ] as const) {
    writeFileSync(join(logs, name), text);
  }
  const old = () => [1, 2, 3].map((n) => statSync(join(logs, `boot.log.${n}`)).size);
  runProgram('');
  expect(old()).toEqual([3, 3, 5]);
  const grown = statSync(join(logs, 'boot.log')).size;
  runProgram('');
  expect(old()).toEqual([grown, 3, 3]);
});

test('without a folder for the log the program runs on, with the console alone', () => {
  const run = runProgram('boot.bootLog("path:" + boot.getBootLogPath());', '/dev/null/none');
  expect(run.status).toBe(0);
  expect(run.stdout).toContain('[INFO] path:\n');
});

test('a developer instance needs a well-formed id and a manifest', () => {
  const read = (dev: string, id: string, manifest: string) => {
    process.env.KIVOSTRELL_DEV_INSTANCE = dev;
    process.env.KIVOSTRELL_INSTANCE = id;
    process.env.KIVOSTRELL_INSTANCE_MANIFEST = manifest;
    try {
      return readDevInstanceInfo('/data').instanceId;
    } catch (error) {
      return (error as Error).message;
    }
  };
  const invalid = 'invalid KIVOSTRELL_INSTANCE for dev instance: ';
  const noManifest =
    'KIVOSTRELL_INSTANCE_MANIFEST is required when KIVOSTRELL_DEV_INSTANCE is enabled';
  const cases: [string, string, string, string | null][] = [
    ['true', '', '', null],
    ['1', '', '', invalid],
    ['', 'ab', '', noManifest],
    ['', ' ab ', ' /m.json ', 'ab'],
    ['', 'a', '/m', `${invalid}a`],
    ['', 'a'.repeat(63), '/m', 'a'.repeat(63)],
    ['', 'a'.repeat(64), '/m', invalid + 'a'.repeat(64)],
    ['', 'Abc', '/m', `${invalid}Abc`],
    ['', '  ', '', `${invalid}  `],
  ];
  for (const [dev, id, manifest, result] of cases) {
    expect(read(dev, id, manifest), `${dev}|${id}|${manifest}`).toBe(result);
  }
});
