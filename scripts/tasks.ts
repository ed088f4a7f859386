import { ensureBrowser } from './browser.ts';
import { buildIfChanged } from './build/builder.ts';
import { buildSteps } from './build/steps.ts';
import { endWithNpm } from './end-with-npm.ts';
import { run, runTogether } from './run-program.ts';
import { ensureScreen } from './screen.ts';

const [command = 'start', ...rest] = process.argv.slice(2);

async function build(steps = buildSteps): Promise<void> {
  try {
    await buildIfChanged(steps);
  } catch (error) {
    console.error(`The build failed; the previous output is kept. ${(error as Error).message}`);
    process.exit(1);
  }
}

const tasks: Record<string, () => unknown> = {
  build,
  start: async () => {
    ensureBrowser();
    await build();
    endWithNpm();
    // Run the desktop in this process: a second one would cost start-up time and memory.
    return import('../main/index.ts');
  },
  dev: async () => {
    if (process.env.KIVO_WEB_ONLY !== '1') ensureBrowser();
    // Vite's development server provides the shell page.
    await build(buildSteps.filter(({ name }) => name !== 'pages'));
    endWithNpm();
    const { develop } = await import('./dev.ts');
    return develop(rest);
  },
  'dev:web': async () => {
    process.env.KIVO_WEB_ONLY = '1';
    endWithNpm();
    run('vite', ['--host', '127.0.0.1', '--port', '5173', '--open']);
  },
  // As a release would run: with a fresh provider catalog and the production build.
  'dev:desktop': () => {
    const options = process.env.NODE_OPTIONS ?? '';
    if (!/--max[-_]old[-_]space[-_]size/.test(options)) {
      process.env.NODE_OPTIONS = `${options} --max-old-space-size=6144`.trim();
    }
    run('node', ['scripts/fetch-catalog.ts']);
    run('node', ['scripts/run.mjs', 'start', ...rest]);
  },
  package: async () => {
    run('node', ['scripts/release/guard-dev-instance-env.ts']);
    await (await import('./package/command.ts')).runPackageCommand();
  },
  test: async () => {
    ensureBrowser();
    ensureScreen();
    await runTogether([
      ['biome', 'check', '--error-on-warnings', '.'],
      ['tsc', '--project', 'tsconfig.json'],
      ['node', 'scripts/checks/imports.ts'],
      ['node', '--disable-warning=ExperimentalWarning', 'scripts/checks/page-functions.ts'],
      ['node', 'scripts/checks/slow-patterns.ts'],
    ]);
    // The tests that need the pages build them.
    run('vitest', ['run', ...rest]);
  },
  services: async () => {
    endWithNpm();
    await (await import('./services.ts')).runServices();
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
