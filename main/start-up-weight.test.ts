import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';

/** Runs in a fresh process, and prints the address of every module that the imports load. */
const listModules = `
  import { registerHooks } from 'node:module';
  registerHooks({ load: (url, context, next) => (console.log(url), next(url, context)) });
  await import('@kivostrell/desktop-runtime');
  await import('./load-table.ts');
  await import('./wiring.ts');
`;

test('the entries load no heavy library before the window opens', () => {
  const modules = execFileSync(process.execPath, ['--input-type=module', '--eval', listModules], {
    cwd: import.meta.dirname,
    encoding: 'utf8',
  });
  const libraries = new Set(modules.match(/(?<=\/node_modules\/)(@[^/]+\/)?[^/]+/g));
  const advice = 'Load it on first use, with `lazy` or `registerOnFirstUse` in the entry.ts';
  expect([...libraries].sort(), advice).toEqual(['@noble/hashes', 'ws']);
});
