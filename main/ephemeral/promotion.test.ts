import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { readFiles, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir } from '../app-home/app-paths.ts';
import { getStagingBase } from '../app-home/staging-mounts.ts';
import { recoverPromotions } from './entry.ts';
import { promoteStaging } from './promotion.ts';

// Its container's name ends like that of a promotion's copy.
const appId = 'app.local.next';
const swapped = JSON.stringify({ state: 'swapped' });
const oldApp = { 'main/index.html': 'old', 'main/old.js': 'old' };
const newApp = { 'main/index.html': 'new', 'main/code/a.js': 'new', 'main/code/b.js': 'new' };
const ownFiles = { 'meta.json': '{}', 'app.db': 'notes', 'branch/index.html': 'edited' };

const container = () => getAppContainerDir(appId);
const workspace = () => join(getStagingBase(), 's1');
const promote = () =>
  promoteStaging({ sessionId: 's1', logicalAppId: appId, sourceRoot: workspace() });

function fillWorkspace(): void {
  const files = { 'index.html': 'new', 'code/a.js': 'new', 'code/b.js': 'new' };
  writeFiles(workspace(), { 'promotion.json': swapped, ...files });
}

function readApp() {
  const files = existsSync(container()) ? readFiles(container()) : {};
  const { 'main/promotion.json': journal, ...rest } = files;
  const kept = Object.entries(rest).filter(([path]) => !path.includes('promotion.json.tmp-'));
  return { files: Object.fromEntries(kept), state: journal && JSON.parse(journal).state };
}

test.each([
  ['a first promotion', {}, {}],
  ['a promotion over an installed app', oldApp, ownFiles],
])('%s, stopped at any step, leaves the app wholly old or wholly new', async (_, before, own) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const outcomes = new Set<string>();
  let isReportedOk = false;
  await stopAtEveryFileOperation({
    prepare() {
      fillWorkspace();
      writeFiles(container(), { ...before, ...own });
      isReportedOk = false;
    },
    async run() {
      isReportedOk = (await promote()).success;
    },
    async check({ fault }) {
      await recoverPromotions();
      const found = readApp();
      // A process that was killed has told nobody anything.
      const isNew = fault === 'killed' ? found.files['main/index.html'] === 'new' : isReportedOk;
      expect(found).toEqual({
        files: { ...(isNew ? newApp : before), ...own },
        state: isNew ? 'finalized' : undefined,
      });
      outcomes.add(`${fault} ${isNew}`);
    },
  });
  expect(outcomes.size).toBe(6);
});

test('after a promotion that failed on a full disk, the next one succeeds', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await stopAtEveryFileOperation({
    faults: ['disk-full'],
    prepare() {
      fillWorkspace();
      writeFiles(container(), oldApp);
    },
    run: promote,
    async check() {
      expect(await promote()).toMatchObject({ success: true });
    },
  });
});

test('the recovery can itself be killed at any step', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const copy = { 'main.next/index.html': 'new', 'main.next/promotion.json': swapped };
  const stops = await stopAtEveryFileOperation({
    faults: ['killed'],
    prepare: () => writeFiles(container(), { ...oldApp, ...copy, 'main.promoting.lock': '' }),
    run: recoverPromotions,
    async check() {
      await recoverPromotions();
      expect(readApp()).toEqual({ files: { 'main/index.html': 'new' }, state: 'finalized' });
    },
  });
  expect(stops).toBeGreaterThan(5);
});

test('a promotion needs the lock and an entry page, and never reuses an earlier copy', async () => {
  await useTemporaryUserData();
  writeFiles(container(), oldApp);
  writeFiles(workspace(), { 'stray.js': '' });
  expect(await promote()).toMatchObject({
    error: '[promote:integrity] index.html missing in staging copy',
    journal: { state: 'copying' },
  });

  writeFiles(container(), { 'main.next/leftover.js': '' });
  fillWorkspace();
  expect(await promote()).toMatchObject({ success: true, journal: { state: 'finalized' } });
  expect(readApp().files).toEqual({ ...newApp, 'main/stray.js': '' });

  writeFiles(container(), { 'main.promoting.lock': JSON.stringify({ pid: process.ppid }) });
  await recoverPromotions();
  expect(await promote()).toMatchObject({
    error: expect.stringContaining('[promote:lock] another'),
  });
  expect(readdirSync(container())).toEqual(['main', 'main.promoting.lock']);
});
