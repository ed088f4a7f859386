import { ensureBrowser } from './browser.ts';
import { buildPagesIfChanged } from './page-build.ts';
import { run } from './run-program.ts';

const [command = 'start', ...rest] = process.argv.slice(2);

const tasks: Record<string, () => unknown> = {
  start: () => {
    ensureBrowser();
    buildPagesIfChanged();
    // In this very process: another one would cost time and memory.
    return import('../main/index.ts');
  },
  dev: async () => {
    ensureBrowser();
    const { develop } = await import('./dev.ts');
    return develop(rest);
  },
  test: () => {
    ensureBrowser();
    run('biome', ['check', '--error-on-warnings', '.']);
    run('tsc', ['--project', 'tsconfig.json']);
    run('node', ['scripts/checks/imports.ts']);
    buildPagesIfChanged();
    run('vitest', ['run', ...rest]);
  },
  bench: () => {
    ensureBrowser();
    buildPagesIfChanged();
    run('node', ['bench/run.ts', ...rest]);
  },
};

const task = tasks[command];
if (!task) {
  console.error(`There is no command "${command}". Commands: ${Object.keys(tasks).join(', ')}.`);
  process.exit(2);
}
await task();
