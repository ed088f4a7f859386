import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getBundledNodeSpawn } from './bundled-node.ts';

test('an existing override wins over the packaged Node, and that over our own', async () => {
  const resources = await useTemporaryUserData();
  const find = () => getBundledNodeSpawn(resources);
  vi.stubEnv('KIVOSTRELL_BUNDLED_NODE', join(resources, 'custom/bin/node'));
  expect(find()).toMatchObject({ source: 'desktop-fallback', bin: process.execPath });
  writeFiles(resources, {
    'node/bin/node': '',
    'node/bin/node.exe': '',
    'node/VERSION': '24.1.0\n',
  });
  expect(find()).toMatchObject({ source: 'bundled', version: '24.1.0' });
  writeFiles(resources, { 'custom/bin/node': '' });
  expect(find()).toMatchObject({ source: 'env', version: 'unknown' });
});
