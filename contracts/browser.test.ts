import { globSync } from 'node:fs';
import { build } from 'esbuild';
import { expect, test } from 'vitest';

/** Modules that need the file system or a database; pages never import them. */
const nodeOnly = [
  'contracts/review/check-app.ts',
  'contracts/journeys/check-file.ts',
  'contracts/authoring/{port-file,server-folders,server-identity}.ts',
  'contracts/package/{attachments,describe-files,read-app-folder}.ts',
  'contracts/static-checks/{find-bugs,sql-errors}.ts',
  'contracts/package/app-dir-reader.ts',
  'contracts/package/zip/*.ts',
  'contracts/cli-bridge/{client,discovery}.ts',
  'contracts/identity-db/sqlite-adapter.ts',
  'contracts/authoring/{workspace,run-log,manifest-coercion}.ts',
  'contracts/self-test/accepted-findings.ts',
];

test('the contracts load in a page', async () => {
  const files = globSync('contracts/**/*.ts', { exclude: ['**/*.test.ts', ...nodeOnly] });
  const bundle = build({
    entryPoints: files,
    bundle: true,
    platform: 'browser',
    format: 'esm',
    outdir: 'unused',
    write: false,
    logLevel: 'silent',
  });
  const advice = 'Add a module that only Node loads to `nodeOnly` in contracts/browser.test.ts';
  await expect(bundle, advice).resolves.toHaveProperty('errors', []);
});
