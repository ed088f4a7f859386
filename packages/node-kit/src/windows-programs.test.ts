import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { spawnCommandFor } from './windows-programs.ts';

test('on Windows the shell runs batch files and command lines, and misreads no quotes', () => {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const name of ['npm', 'npm.cmd', 'git.exe', 'git.cmd'])
    writeFileSync(join(folder, name), '');
  const commandFor = (name: string, ...args: string[]) =>
    spawnCommandFor(name, args, { Path: folder }, 'win32');

  const npm = join(folder, 'npm.cmd');
  const started = { args: [], shell: true };
  expect(commandFor('npm', 'run', 'a & b')).toEqual({
    ...started,
    program: `"${npm}" "run" "a & b"`,
  });
  expect(commandFor('C:\\x y\\a.CMD', 'C:\\')).toEqual({
    ...started,
    program: '"C:\\x y\\a.CMD" "C:\\\\"',
  });
  expect(commandFor('cmd', '/d', '/c', 'type "a b.txt"')).toEqual({
    ...started,
    program: 'type "a b.txt"',
  });
  for (const program of ['git', 'unknown', 'C:\\npm']) {
    expect(commandFor(program, '100%')).toEqual({ program, args: ['100%'], shell: false });
  }
  expect(() => commandFor('npm', '%PATH%')).toThrow('UNSAFE_ARGUMENT');
  expect(spawnCommandFor('npm', ['%'], { PATH: folder }, 'linux').shell).toBe(false);
});
