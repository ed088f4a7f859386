import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { initMeta } from '../app-branch/meta.ts';
import {
  getAppContainerDir,
  resolveAppDir,
  resolveAppLogPath,
  resolveAppRevMetaPath,
} from '../app-home/app-paths.ts';
import { AppSeqAllocator } from '../logs/sequence.ts';
import { createFileBroker, type DesktopFileBroker } from './file-broker.ts';

const appId = 'app.local.notes';
const startBroker = () => createFileBroker(new AppSeqAllocator());

/** Every file of the branch copy with its content. */
async function files(): Promise<Record<string, string>> {
  const entries = await readdir(resolveAppDir(appId), { recursive: true, withFileTypes: true });
  const result: Record<string, string> = {};
  for (const entry of entries) {
    const path = join(entry.parentPath, entry.name);
    const name = path.slice(resolveAppDir(appId).length + 1).replaceAll('\\', '/');
    result[name] = entry.isFile() ? await readFile(path, 'utf8') : '(folder)';
  }
  return result;
}

test('a file change interrupted at any point is applied completely or not at all', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  const old = { code: '(folder)', 'code/a.js': 'old a', 'b.js': 'old b', 'c.js': 'old c' };
  const change = { appId, expectedAppRev: 1 };
  const changes: [(broker: DesktopFileBroker) => Promise<unknown>, Record<string, string>][] = [
    [
      (broker) =>
        broker.writeMultiple({
          ...change,
          writes: [
            { relativePath: 'code/a.js', content: 'new a' },
            { relativePath: 'new/d.js', content: 'new d' },
          ],
          deletes: ['b.js'],
        }),
      {
        code: '(folder)',
        'code/a.js': 'new a',
        'c.js': 'old c',
        new: '(folder)',
        'new/d.js': 'new d',
      },
    ],
    [
      (broker) => broker.writeAppFile({ ...change, relativePath: 'b.js', content: 'new b' }),
      { ...old, 'b.js': 'new b' },
    ],
  ];
  for (const [make, result] of changes) {
    let broker = startBroker();
    const stops = await stopAtEveryFileOperation({
      prepare: async () => {
        broker = startBroker();
        await mkdir(join(resolveAppDir(appId), 'code'), { recursive: true });
        for (const [name, content] of Object.entries(old)) {
          if (name !== 'code') await writeFile(join(resolveAppDir(appId), name), content);
        }
        await initMeta(getAppContainerDir(appId));
        await writeFile(resolveAppRevMetaPath(appId), '1');
        await writeFile(
          resolveAppLogPath(appId, 'rev-log'),
          '{"seq":0,"app_rev":1,"event_type":"APP_REV_COMMITTED"}\n',
        );
      },
      run: () => make(broker),
      check: async () => {
        broker = startBroker();
        const rev = await broker.getAppRev(appId);
        const found = await files();
        expect([old, result]).toContainEqual(found);
        // An applied batch has its revision; a rolled-back one may still have consumed the number.
        expect(found['code/a.js'] === 'new a' ? [2] : [1, 2]).toContain(rev);
        const left = (await readdir(getAppContainerDir(appId))).sort();
        expect(left).toEqual(['.app-rev', 'branch', 'meta.json', 'rev-log.jsonl']);
      },
    });
    expect(stops).toBeGreaterThan(20);
  }
});
