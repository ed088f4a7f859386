import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';

/** Runs a program, preferring `node_modules/.bin`, and exits if it fails. */
export function run(program: string, args: string[]): void {
  const file = `node_modules/.bin/${program}`;
  const done = spawnSync(existsSync(file) ? file : program, args, {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (done.error) console.error(`${program} could not be started: ${done.error.message}`);
  if (done.status !== 0) process.exit(done.status ?? 1);
}
