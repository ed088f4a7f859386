import { mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCatalog } from '@kivostrell/model-catalog';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CatalogService } from './catalog-service.ts';

const shipped = new URL('../../resources/catalog-fallback.json', import.meta.url);

test('newer catalogs of the service replace the shipped one, older or broken ones never', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const folder = mkdtempSync(join(tmpdir(), 'catalog-'));
  const publish = (change: object) =>
    JSON.stringify({ ...JSON.parse(readFileSync(shipped, 'utf8')), ...change });
  let published = '';
  const server = createServer((_request, response) => response.end(published));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  const bundlePath = join(folder, 'shipped.json');
  writeFileSync(bundlePath, publish({ data_version: 5 }));
  const emitted: [string, number][] = [];
  const create = () =>
    new CatalogService({
      bundlePath,
      userDataDir: folder,
      serviceUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      onUpdate: ({ source, catalog }) => emitted.push([source, catalog.data_version]),
    });

  const service = create();
  expect((await service.get())?.data_version).toBe(5);
  const steps: [string, object][] = [
    [publish({ data_version: 4 }), { ok: true, status: 'unchanged' }],
    [publish({ data_version: 9, schema_version: '2.0' }), { ok: false }],
    [publish({ data_version: 9, providers: [{}] }), { ok: false }],
    ['<html>', { ok: false }],
    [publish({ data_version: 7 }), { ok: true, status: 'updated' }],
    [publish({ data_version: 6 }), { ok: true, status: 'unchanged' }],
  ];
  for (const [text, result] of steps) {
    published = text;
    expect(await service.refresh({ force: true })).toMatchObject(result);
  }
  const cached = JSON.parse(readFileSync(join(folder, 'model-catalog.json'), 'utf8'));
  expect(cached.data_version).toBe(7);
  published = publish({ data_version: 8 });
  expect(await create().refresh()).toEqual({ ok: true, status: 'fresh' });
  expect(getCatalog()?.data_version).toBe(7);
  const [cache, nextYear] = [join(folder, 'model-catalog.json'), Date.now() / 1000 + 365 * 86_400];
  utimesSync(cache, nextYear, nextYear);
  expect(await create().refresh(), 'the clock was wrong').toEqual({ ok: true, status: 'updated' });
  expect(emitted).toEqual([
    ['bundle', 5],
    ['cloud', 7],
    ['cloud', 8],
  ]);
});
