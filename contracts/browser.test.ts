import { globSync, readFileSync } from 'node:fs';
import { build } from 'esbuild';
import { expect, test } from 'vitest';

/** Modules that need the file system or a database say so in their first comment. */
const isForPages = (file: string) =>
  !/^(?:\/\/.*\n)*\/\/.*\bNode only\b/.test(readFileSync(file, 'utf8'));

test('the contracts load in a page', async () => {
  const files = globSync('contracts/**/*.ts', { exclude: ['**/*.test.ts'] });
  const bundle = build({
    entryPoints: files.filter(isForPages),
    bundle: true,
    platform: 'browser',
    format: 'esm',
    outdir: 'unused',
    write: false,
    logLevel: 'silent',
  });
  const advice = 'Begin a module that only Node loads with the comment “Node only.”';
  await expect(bundle, advice).resolves.toHaveProperty('errors', []);
});
