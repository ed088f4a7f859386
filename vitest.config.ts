import { globSync, readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { sep } from 'node:path';
import { defineConfig } from 'vitest/config';
import {
  DESKTOP_TEST_TIMEOUT_MS,
  UNIT_TEST_TIMEOUT_MS,
  WAIT_TIMEOUT_MS,
} from './testing/timeouts.ts';

const allTests = '{contracts,main,src,packages,sdk-iframe,testing,scripts}/**/*.test.{ts,tsx}';
const root = import.meta.dirname;

/** Outside `testing/desktop/`, a test that starts a browser is recognized by what it uses. */
const startsBrowser =
  /playwright-core|connect-browser\.ts|desktop-driver\.ts|scripted-chat\.ts|\bstartDesktop\b/;
const desktopTests = [
  'testing/desktop/**/*.test.ts',
  ...globSync(allTests, { cwd: root, exclude: ['**/node_modules/**'] })
    .filter((file) => startsBrowser.test(readFileSync(`${root}/${file}`, 'utf8')))
    .map((file) => file.replaceAll(sep, '/')),
];

const shared = (timeoutMs: number) => ({
  setupFiles: ['testing/default-waits.ts'],
  expect: { poll: { timeout: WAIT_TIMEOUT_MS } },
  testTimeout: timeoutMs,
  hookTimeout: timeoutMs,
});

export default defineConfig({
  test: {
    globalSetup: ['testing/isolated-folders.ts'],
    projects: [
      {
        extends: false,
        test: {
          ...shared(UNIT_TEST_TIMEOUT_MS),
          name: 'unit',
          include: [allTests],
          exclude: ['**/node_modules/**', ...desktopTests],
        },
      },
      {
        extends: false,
        test: {
          ...shared(DESKTOP_TEST_TIMEOUT_MS),
          name: 'desktop',
          include: desktopTests,
          globalSetup: ['testing/profile-template.ts'],
          // A desktop is about ten processes, so these run after the unit tests and few at a time.
          maxWorkers: Math.ceil(availableParallelism() / 2),
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
