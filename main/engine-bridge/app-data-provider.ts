// What the agent may know of the installed apps, whichever run it is in.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppDataProvider } from '@kivostrell/kivoagent';
import { isRecord } from '../../contracts/records.ts';
import { resolveAppRuntimeDirPath } from '../app-branch/app-layout.ts';
import { getAppContainerDir, getAppsRoot } from '../app-branch/app-paths.ts';
import { KIVO_JSON, manifestOf } from '../app-branch/kivo-json.ts';

export function createAppDataProvider(): AppDataProvider {
  return {
    version: 1,
    capabilities: [],
    async listApps() {
      const folders = await readdir(getAppsRoot()).catch(() => []);
      const apps = await Promise.all(folders.sort().map(describeApp));
      return { apps: apps.filter((app) => app !== undefined) };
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
