import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { beginAppWork } from '../app-home/app-work.ts';
import { getAppDatabases } from '../host-services/app-databases.ts';
import { createAppDataProvider } from './app-data-provider.ts';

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

  const { listApps, loadsTexts, queryAppDb } = createAppDataProvider();
  const query = async (sql: string, id = appId) => queryAppDb(id, sql, []);
  expect(await listApps()).toEqual({
    apps: [{ appId, name: '笔记', version: '1.0.0', installed: true }],
  });
  expect(await query(' select n FROM t WHERE n = 7')).toEqual({
    rows: [{ n: 7 }],
    rowCount: 1,
    truncated: false,
  });
  expect(await query('SELECT n FROM t')).toMatchObject({ rowCount: 500, truncated: true });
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
