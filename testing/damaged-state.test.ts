// Start-up with an app's state file corrupted by a failing disk or another program.
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { buildAppLayoutForBranchOps } from '../main/app-branch/branch-deps.ts';
import { readMeta } from '../main/app-branch/meta.ts';
import { executeMerge } from '../main/app-branch/ops.ts';
import { getAppContainerDir, resolveAppDir } from '../main/app-home/app-paths.ts';
import { recoverApps } from '../main/app-lifecycle/start-up.ts';
import { createFileBroker } from '../main/file-broker/file-broker.ts';
import { AppHealthMonitor } from '../main/logs/app-health.ts';
import { appendJsonlEvent } from '../main/logs/envelope.ts';
import { readJsonlTail } from '../main/logs/log-reader.ts';
import { AppSeqAllocator } from '../main/logs/sequence.ts';
import { useTemporaryUserData } from './user-data.ts';

const warnings: string[] = [];

beforeEach(async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockImplementation((...parts) => void warnings.push(parts.join(' ')));
});

const damages: Record<string, (path: string) => Promise<unknown>> = {
  emptied: (path) => writeFile(path, ''),
  halved: async (path) => {
    const content = await readFile(path);
    await writeFile(path, content.subarray(0, content.length / 2));
  },
  'filled with zeros': async (path) => writeFile(path, Buffer.alloc((await readFile(path)).length)),
  deleted: (path) => rm(path),
};

/** An app at revision 3 with both copies, an edit since its last merge and some history. */
async function makeApp(appId: string): Promise<void> {
  const allocator = new AppSeqAllocator();
  const broker = createFileBroker(allocator);
  const write = (content: string, expectedAppRev: number) =>
    broker.writeAppFile({ appId, relativePath: 'index.html', content, expectedAppRev });
  await write('first', 0);
  await write('stable', 1);
  await executeMerge(buildAppLayoutForBranchOps(appId));
  await write('edited', 2);
  for (const logFile of ['lifecycle', 'runtime-errors'] as const) {
    for (const event_type of ['one', 'two']) {
      const event = { app_id: appId, app_rev: 3, source: 'main', event_type, payload: {} } as const;
      appendJsonlEvent(allocator, logFile, event);
    }
  }
  await new AppHealthMonitor().recomputeNow(appId);
}

/** The start-up warning for each file. Nothing depends on the last three, so they cause none. */
const files = {
  'meta.json': /not a valid app record|lost record/,
  '.app-rev': /lost revision/,
  'rev-log.jsonl': /Inconsistent state|Rev mismatch/,
  'lifecycle.jsonl': /^$/,
  'runtime-errors.jsonl': /^$/,
  'branch/app-health.json': /^$/,
};

test.each(Object.keys(damages))(
  'a state file that was %s takes nothing along, and what is lost is named',
  async (damage) => {
    for (const [file, told] of Object.entries(files)) {
      const appId = `app.${file}`;
      const container = getAppContainerDir(appId);
      await makeApp(appId);
      await damages[damage]?.(join(container, file));
      warnings.length = 0;
      await recoverApps();

      const page = (mode: 'main' | 'branch') =>
        readFile(join(resolveAppDir(appId, mode), 'index.html'), 'utf8');
      expect([await page('main'), await page('branch')], file).toEqual(['stable', 'edited']);
      expect((await readMeta(container))?.hasMain, file).toBe(true);

      expect(warnings.filter((line) => line.includes(appId)).join(), file).toMatch(told);
      const rev = await createFileBroker(new AppSeqAllocator())
        .getAppRev(appId)
        .catch((error: Error) => error.message);
      // The revision is stored in two files; without the log it cannot be confirmed as the latest.
      if (file !== 'rev-log.jsonl') expect(rev, file).toBe(3);
      for (const log of ['lifecycle', 'runtime-errors', 'rev-log'] as const) {
        if (file !== `${log}.jsonl`) expect(await readJsonlTail(appId, log), file).not.toEqual([]);
      }
      await new AppHealthMonitor().recomputeNow(appId);
    }
  },
);
