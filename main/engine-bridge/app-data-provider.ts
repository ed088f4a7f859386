// Gives the agent read access to the installed apps, in any run.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RunOptions } from '@kivostrell/desktop-runtime/interface';
import type { AppDataProvider } from '@kivostrell/kivoagent';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { canLoadTexts } from '../../contracts/capabilities/registry.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { readRelease } from '../../contracts/package/release.ts';
import { isOneOf, isRecord } from '../../contracts/records.ts';
import { validateSql } from '../../contracts/requests/sql.ts';
import { markUnattended } from '../app-access/unattended.ts';
import { runOffline } from '../app-content/offline-page.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { resolveActiveDir, resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { getAppContainerDir, listAppIds, resolveAppDir } from '../app-home/app-paths.ts';
import { hasAgentWork } from '../app-home/app-work.ts';
import { KIVO_JSON, manifestOf } from '../app-home/kivo-json.ts';
import { hasVisitorData } from '../app-home/visitor-data.ts';
import { listDeletedApps } from '../app-index/tombstones.ts';
import { readGivenName } from '../core/given-names.ts';
import { getAppDatabases } from '../host-services/app-databases.ts';
import { listAppEntries } from '../host-services/app-storage.ts';
import { engineBridgePorts } from './ports.ts';

const MAX_QUERY_ROWS = 500;
const MAX_STORAGE_KEYS = 200;
const MAX_STORAGE_VALUE_CHARS = 2048;
const SCRIPT_TIMEOUT_MS = 3000;
const SCRIPT_RESULT_MAX_CHARS = 65_536;
/** Only a first filter: the expression runs in the app's page, with the app's own rights. */
const FORBIDDEN_JS = /\b(process|require|import\s|Function\s*\()/;

export function createAppDataProvider() {
  return {
    version: 1,
    capabilities: [],
    async listApps() {
      const apps = await Promise.all((await listAppIds()).map(describeApp));
      return { apps: apps.filter((app) => app !== undefined) };
    },
    listDeletedApps,
    async queryAppDb(appId, sql, parameters) {
      if (!appId || typeof sql !== 'string') throw new Error('appId and sql are required');
      if (!/^\s*SELECT\b/i.test(sql)) {
        throw new Error('Only SELECT queries are allowed for cross-app access');
      }
      const { valid, error } = validateSql(sql);
      if (!valid) throw new Error(error ?? 'Invalid SQL');
      // Opening the database would create a container for an app that does not exist.
      if (!existsSync(getAppContainerDir(appId))) throw new Error(`There is no app ${appId}`);
      const { rows: found } = await getAppDatabases().query(appId, sql, parameters);
      const rows = found.slice(0, MAX_QUERY_ROWS);
      return { rows, rowCount: rows.length, truncated: found.length > rows.length };
    },
    async listAppStorage(appId, keyPrefix) {
      if (!appId) throw new Error('appId is required');
      // One more of each, to see whether there is more.
      const limits = { maxEntries: MAX_STORAGE_KEYS + 1, maxChars: MAX_STORAGE_VALUE_CHARS + 1 };
      const found = await listAppEntries(appId, { keyPrefix: keyPrefix ?? '', ...limits });
      const entries = found
        .slice(0, MAX_STORAGE_KEYS)
        .map(({ key, value }) =>
          value.length > MAX_STORAGE_VALUE_CHARS
            ? { key, value: value.slice(0, MAX_STORAGE_VALUE_CHARS), truncated: true }
            : { key, value },
        );
      return { entries, count: entries.length, truncated: found.length > entries.length };
    },
    readAppState: (appId, expression, { isOffline = false } = {}) =>
      evaluateInApp(appId, expression, isOffline).then(
        (value) => ({
          value: value.slice(0, SCRIPT_RESULT_MAX_CHARS),
          ...(value.length > SCRIPT_RESULT_MAX_CHARS && { truncated: true }),
          success: true,
        }),
        (error) => ({ value: '', success: false, error: messageOf(error) }),
      ),
    resolveAppDir(appId) {
      try {
        return getAppContainerDir(appId);
      } catch {
        return undefined;
      }
    },
    describeVisitors,
    async isLinkOfApp(address) {
      const links = (await listAppIds()).map((appId) => engineBridgePorts.findShareLink(appId));
      return (await Promise.all(links)).includes(address);
    },
    isFromOthers,
    loadsTexts: (appId) => !hasAgentWork(appId) && loadsTexts(appId),
  } satisfies AppDataProvider;
}

/** A release can be the stable copy beside the user's own work. */
export const isFromOthers = (appId: string): boolean =>
  (['branch', 'main'] as const).some((mode) =>
    isOneOf(['import', 'marketplace', 'update'], readRelease(resolveAppDir(appId, mode))?.source),
  );

/** Whether the app can show texts from the internet. */
export const loadsTexts = (appId: string): boolean =>
  canLoadTexts(declaredCapabilities(readServedManifest(resolveActiveDir(appId))) ?? []);

async function evaluateInApp(
  appId: string,
  expression: string,
  isOffline: boolean,
): Promise<string> {
  if (!appId || typeof expression !== 'string') throw new Error('appId and expression required');
  if (FORBIDDEN_JS.test(expression)) throw new Error('Forbidden pattern in expression');
  const page = engineBridgePorts.findAppPage(appId);
  if (!page) throw new Error(`App "${appId}" is not running`);
  const endUnattended = isOffline ? markUnattended(appId) : undefined;
  const script = `(function () {
    try { return (${expression.replace(/(?<![\s;])[\s;]+$/, '')}
    ); } catch (error) { return 'ERROR: ' + (error?.message || error); }
  })()`;
  const timeout = sleep(SCRIPT_TIMEOUT_MS, undefined, { ref: false }).then(() => {
    throw new Error(`Timeout after ${SCRIPT_TIMEOUT_MS}ms`);
  });
  try {
    const run = (options?: RunOptions) => page.run(script, options);
    const running = isOffline ? runOffline(appId, page, run) : run();
    const result = await Promise.race([running, timeout]);
    return typeof result === 'string' ? result : (JSON.stringify(result) ?? '');
  } finally {
    endUnattended?.();
  }
}

/** An agent that is asked to rename such an app would change the manifest, and see no difference. */
const aboutName =
  'The user gave it this name in the sidebar, where it hides that of the manifest. So only they can change it: by a right click on the app, and “Rename”.';

/** An agent that is asked to add to the family's list would add to the user's own, unseen by the others. */
async function describeVisitors(appId: string): Promise<string | undefined> {
  if (readServedManifest(resolveActiveDir(appId))?.sharing === undefined) return undefined;
  const link = await engineBridgePorts.findShareLink(appId);
  if (!link && !hasVisitorData(appId)) return undefined;
  const apart = 'is apart from the data of the app here, which your tools for apps work on.';
  return link
    ? `Others use the app at ${link} now. What they enter there ${apart} So read it in the browser, and enter there what they are to see.`
    : `Others have used the app by a link, which is closed now. What they entered there ${apart} Only if the user means that, ask them to share the app again.`;
}

async function describeApp(appId: string) {
  const folder = resolveAppRuntimeDirPath(appId);
  if (!folder) return undefined;
  const manifest =
    (await readManifest(join(folder, 'manifest.json'))) ??
    (await readManifest(join(folder, KIVO_JSON))) ??
    {};
  const { description, version } = manifest;
  const aboutLink = await describeVisitors(appId);
  return {
    appId,
    name: nameOfApp(appId),
    ...(readGivenName(appId) && { aboutName }),
    ...(aboutLink && { aboutLink }),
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
