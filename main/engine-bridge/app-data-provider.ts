// Gives the agent read access to the installed apps, in any run.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppDataProvider } from '@kivostrell/kivoagent';
import { isRecord } from '../../contracts/records.ts';
import { validateSql } from '../../contracts/requests/sql.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { getAppContainerDir, listAppIds } from '../app-home/app-paths.ts';
import { KIVO_JSON, manifestOf } from '../app-home/kivo-json.ts';
import { getAppDatabases } from '../host-services/app-databases.ts';

const MAX_QUERY_ROWS = 500;

export function createAppDataProvider(): AppDataProvider {
  return {
    version: 1,
    capabilities: [],
    async listApps() {
      const apps = await Promise.all((await listAppIds()).map(describeApp));
      return { apps: apps.filter((app) => app !== undefined) };
    },
    async queryAppDb(appId, sql, parameters) {
      if (!appId || typeof sql !== 'string') throw new Error('appId and sql are required');
      if (!/^\s*SELECT\b/i.test(sql)) {
        throw new Error('Only SELECT queries are allowed for cross-app access');
      }
      const { valid, error } = validateSql(sql);
      if (!valid) throw new Error(error ?? 'Invalid SQL');
      // Opening the database would create a container for an app that does not exist.
      if (!existsSync(getAppContainerDir(appId))) throw new Error(`There is no app ${appId}`);
      const found = getAppDatabases().query(appId, sql, parameters).rows;
      const rows = found.slice(0, MAX_QUERY_ROWS);
      return { rows, rowCount: rows.length, truncated: found.length > rows.length };
    },
    resolveAppDir: (appId) => (appId ? getAppContainerDir(appId) : undefined),
  };
}

async function describeApp(appId: string) {
  const folder = resolveAppRuntimeDirPath(appId);
  if (!folder) return undefined;
  const manifest =
    (await readManifest(join(folder, 'manifest.json'))) ??
    (await readManifest(join(folder, KIVO_JSON))) ??
    {};
  const { name, description, version } = manifest;
  const names = isRecord(name) ? [name.en, name['zh-CN']] : [name];
  return {
    appId,
    name: names.find((one) => typeof one === 'string') ?? appId,
    ...(typeof description === 'string' && { description }),
    ...(typeof version === 'string' && { version }),
    installed: true,
  };
}

async function readManifest(path: string): Promise<Record<string, unknown> | undefined> {
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isRecord(record) ? manifestOf(record) : undefined;
  } catch {
    return undefined;
  }
}
