import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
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

/** Runs programs side by side, prints what they say one after the other, and exits if one fails. */
export async function runTogether(programs: [program: string, ...args: string[]][]): Promise<void> {
  const statuses = programs.map(async ([program, ...args]) => {
    const command = findCommand(program, args);
    const child = spawn(command.program, command.args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      shell: command.shell,
    });
    const [out, errors, [status]] = await Promise.all([
      text(child.stdout),
      text(child.stderr),
      once(child, 'close'),
    ]);
    process.stdout.write(out);
    process.stderr.write(errors);
    return status;
  });
  if ((await Promise.all(statuses)).some((status) => status !== 0)) process.exit(1);
}

function findCommand(program: string, args: string[]): SpawnCommand {
  const isWindows = process.platform === 'win32';
  // There, npm's wrapper for Node names a file without its extension.
  if (isWindows && program === 'node') return { program: process.execPath, args, shell: false };
  const file = join('node_modules', '.bin', isWindows ? `${program}.cmd` : program);
  return spawnCommandFor(existsSync(file) ? file : program, args, process.env);
}
