import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { viteStep } from './vite-step.ts';

test('pages are built for production, whatever environment the build is started from', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vite-step-'));
  const config = join(folder, 'vite.config.mjs');
  const output = { entryFileNames: 'page.js' };
  const build = { rolldownOptions: { input: join(folder, 'page.js'), output } };
  writeFileSync(config, `export default ${JSON.stringify({ root: folder, build })}`);
  writeFileSync(join(folder, 'page.js'), 'document.title = process.env.NODE_ENV');

  // NODE_ENV is “test” here.
  await viteStep('page', config, []).build(join(folder, 'built'));
  expect(readFileSync(join(folder, 'built', 'page.js'), 'utf8')).toContain('production');
});
