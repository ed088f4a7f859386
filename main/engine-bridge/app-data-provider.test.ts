import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { APP_NAMES_STORAGE_KEY } from '../../contracts/shell-storage.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { writeRelease } from '../app-branch/release-record.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { beginAppWork } from '../app-home/app-work.ts';
import { VISITOR_DATA_FILE } from '../app-home/visitor-data.ts';
import { connectPorts } from '../core/ports.ts';
import { getShellStorage } from '../core/shell-storage.ts';
import { getAppDatabases } from '../host-services/app-databases.ts';
import { setAppValue } from '../host-services/app-storage.ts';
import { createAppDataProvider } from './app-data-provider.ts';
import { engineBridgePorts } from './ports.ts';

test('the agent can list the apps and read their data', async () => {
  await useTemporaryUserData();
  const appId = 'app.local.notes';
  await mkdir(resolveAppDir(appId), { recursive: true });
  await writeFile(join(resolveAppDir(appId), 'index.html'), '');
  const manifest = { name: { 'zh-CN': '笔记' }, version: '1.0.0' };
  const declare = (capabilities: string[]) => {
    const text = JSON.stringify({ manifest: { ...manifest, capabilities } });
    return writeFile(join(resolveAppDir(appId), 'kivo.json'), text);
  };
  await declare(['database']);
  const databases = getAppDatabases();
  onTestFinished(() => databases.dispose());
  await databases.exec(appId, 'CREATE TABLE t (n)');
  const numbers = 'WITH RECURSIVE s(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM s WHERE n < 501)';
  await databases.exec(appId, `INSERT INTO t ${numbers} SELECT n FROM s`);

  await setAppValue(appId, 'count', 3);
  await setAppValue(appId, 'list', 'x'.repeat(5000));

  const { listApps, listAppStorage, loadsTexts, queryAppDb } = createAppDataProvider();
  const query = async (sql: string, id = appId) => queryAppDb(id, sql, []);
  expect(await listApps()).toEqual({
    apps: [{ appId, name: '笔记', version: '1.0.0', installed: true }],
  });
  getShellStorage().write(APP_NAMES_STORAGE_KEY, JSON.stringify({ [appId]: 'Diary' }));
  const renamed = { name: 'Diary', aboutName: expect.stringContaining('only they can change it') };
  expect((await listApps()).apps).toMatchObject([renamed]);
  expect(await query(' select n FROM t WHERE n = 7')).toEqual({
    rows: [{ n: 7 }],
    rowCount: 1,
    truncated: false,
  });
  expect(await query('SELECT n FROM t')).toMatchObject({ rowCount: 500, truncated: true });
  const { entries, truncated: isCut } = await listAppStorage(appId, '');
  expect(entries.map(({ key, truncated }) => [key, truncated])).toEqual([
    ['count', undefined],
    ['list', true],
  ]);
  expect(isCut).toBe(false);
  for (let day = 0; day < 201; day++) await setAppValue(appId, `day ${day}`, day);
  expect(await listAppStorage(appId, 'day')).toMatchObject({ count: 200, truncated: true });
  await expect(query('DELETE FROM t')).rejects.toThrow('Only SELECT queries are allowed');
  await expect(query('SELECT 1; DELETE FROM t')).rejects.toThrow('more than one statement');
  await expect(query('SELECT 1', 'app.local.none')).rejects.toThrow('There is no app');
  expect(existsSync(getAppContainerDir('app.local.none'))).toBe(false);

  const canLoad = [loadsTexts(appId), loadsTexts('app.local.none')];
  await declare(['database', 'network']);
  canLoad.push(loadsTexts(appId));
  onTestFinished(beginAppWork(appId, () => {}, 'agent'));
  expect([...canLoad, loadsTexts(appId)]).toEqual([false, false, true, false]);
});

test('the agent learns that others have used an app by a link, also when it is closed', async () => {
  await useTemporaryUserData();
  const appId = 'app.local.list';
  await mkdir(resolveAppDir(appId), { recursive: true });
  await writeFile(join(resolveAppDir(appId), 'index.html'), '');
  const manifest = JSON.stringify({ schema_version: 2, id: appId, name: 'List', sharing: {} });
  await writeFile(join(resolveAppDir(appId), 'manifest.json'), manifest);
  const { describeVisitors, isLinkOfApp } = createAppDataProvider();
  expect(await describeVisitors(appId)).toBeUndefined();
  await writeFile(join(getAppContainerDir(appId), VISITOR_DATA_FILE), '');
  expect(await describeVisitors(appId)).toContain('closed now');
  onTestFinished(connectPorts(engineBridgePorts, { findShareLink: async () => 'https://x/list' }));
  expect(await describeVisitors(appId)).toContain('at https://x/list now');
  const isLink = ['https://x/list', 'https://x/list?to=eve'].map(isLinkOfApp);
  expect(await Promise.all(isLink)).toEqual([true, false]);
});

test('the agent learns whether it has read all of a value in a page', async () => {
  const page = { run: vi.fn().mockResolvedValue('x'.repeat(65_537)), confine: vi.fn() };
  onTestFinished(connectPorts(engineBridgePorts, { findAppPage: () => page }));
  const { readAppState } = createAppDataProvider();
  expect(await readAppState('app.local.notes', 'list')).toMatchObject({ truncated: true });
});

test("an app is by others if either copy is a release of theirs, also beside the user's own work", async () => {
  await useTemporaryUserData();
  const appId = 'app.local.notes';
  const { isFromOthers } = createAppDataProvider();
  for (const mode of ['branch', 'main'] as const) {
    await mkdir(resolveAppDir(appId, mode), { recursive: true });
  }
  expect(isFromOthers(appId)).toBe(false);
  await writeRelease(resolveAppDir(appId, 'main'), { source: 'update', version: '2.0.0' });
  expect(isFromOthers(appId)).toBe(true);
});
