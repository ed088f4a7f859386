import { execFile } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { startCatalogService } from '../testing/services/catalog.ts';
import { shippedCatalog, shippedProvider } from '../testing/shipped-catalog.ts';

test('the catalog comes from the service, else from the last run; with neither the run fails', async () => {
  const home = mkdtempSync(join(tmpdir(), 'fetch-catalog-'));
  const run = (url: string) =>
    promisify(execFile)(process.execPath, [join(import.meta.dirname, 'fetch-catalog.ts'), home], {
      env: { ...process.env, HOME: home, USERPROFILE: home, KIVOSTRELL_CATALOG_URL: url },
    });
  const service = await startCatalogService((origin) => ({
    ...shippedCatalog,
    data_version: 77,
    providers: ['Good-1.PNG', '.hidden.png', 'run.sh'].map((name) => ({
      ...shippedProvider('anthropic'),
      id: name,
      logo: { file: `logos/${name}`, url: `${origin}/logos/${name}` },
    })),
  }));
  onTestFinished(async () => void (await service.close()));

  await expect(run('')).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringContaining('FATAL'),
  });
  expect((await run(service.url)).stdout).toContain('source=cloud');
  expect(readdirSync(join(home, 'logos'))).toEqual(['Good-1.PNG']);
  expect((await run('')).stdout).toMatch(/source=previous-bundle.*0 written, 1 skipped/s);
  expect(readFileSync(join(home, 'catalog-fallback.json'), 'utf8')).toContain('"data_version": 77');
});
