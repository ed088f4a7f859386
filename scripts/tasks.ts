import { ensureBrowser } from './browser.ts';
import { buildLibraries } from './build-libraries.ts';
import { endWithNpm } from './end-with-npm.ts';
import { buildPagesIfChanged } from './page-build.ts';
import { run } from './run-program.ts';

const [command = 'start', ...rest] = process.argv.slice(2);

async function build(): Promise<void> {
  await buildLibraries();
  buildPagesIfChanged();
}

const tasks: Record<string, () => unknown> = {
  start: async () => {
    ensureBrowser();
    await build();
    endWithNpm();
    // In this very process: another one would cost time and memory.
    return import('../main/index.ts');
  },
  dev: async () => {
    if (process.env.KIVO_WEB_ONLY !== '1') ensureBrowser();
    await buildLibraries();
    endWithNpm();
    const { develop } = await import('./dev.ts');
    return develop(rest);
  },
  test: async () => {
    ensureBrowser();
    run('biome', ['check', '--error-on-warnings', '.']);
    run('tsc', ['--project', 'tsconfig.json']);
    run('node', ['scripts/checks/imports.ts']);
    await build();
    run('vitest', ['run', ...rest]);
  },
  bench: async () => {
    ensureBrowser();
    await build();
    run('node', ['bench/run.ts', ...rest]);
  },
};

const task = tasks[command];
if (!task) {
  console.error(`There is no command "${command}". Commands: ${Object.keys(tasks).join(', ')}.`);
  process.exit(2);
}
await task();
