import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type SpawnCommand, spawnCommandFor } from '@kivostrell/node-kit/windows-programs';

/** Runs a program, preferring `node_modules/.bin`, and exits if it fails. */
export function run(program: string, args: string[]): void {
  const command = findCommand(program, args);
  const done = spawnSync(command.program, command.args, {
    stdio: 'inherit',
    shell: command.shell,
  });
  if (done.error) console.error(`${program} could not be started: ${done.error.message}`);
  if (done.status !== 0) process.exit(done.status ?? 1);
}

function findCommand(program: string, args: string[]): SpawnCommand {
  const isWindows = process.platform === 'win32';
  // There, npm's wrapper for Node names a file without its extension.
  if (isWindows && program === 'node') return { program: process.execPath, args, shell: false };
  const file = join('node_modules', '.bin', isWindows ? `${program}.cmd` : program);
  return spawnCommandFor(existsSync(file) ? file : program, args, process.env);
}
