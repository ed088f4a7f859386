import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { buildLibraries } from './build-libraries.ts';

const [command = 'start', ...rest] = process.argv.slice(2);

const tasks: Record<string, () => void> = {
  start: () => run('node', ['main/index.ts', ...rest]),
  test: () => {
    run('biome', ['check', '--error-on-warnings', '.']);
    run('tsc', ['--project', 'tsconfig.json']);
    run('node', ['scripts/checks/imports.ts']);
    run('vitest', ['run', ...rest]);
  },
  bench: () => run('node', ['bench/run.ts', ...rest]),
};

const task = tasks[command];
if (!task) {
  console.error(`There is no command "${command}". Commands: ${Object.keys(tasks).join(', ')}.`);
  process.exit(2);
}
await buildLibraries();
task();

function run(program: string, args: string[]): void {
  const file = `node_modules/.bin/${program}`;
  const done = spawnSync(existsSync(file) ? file : program, args, {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (done.status !== 0) process.exit(done.status ?? 1);
}
