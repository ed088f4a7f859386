// The query, script and storage actions. They never throw: a problem is part of their result.
import { existsSync } from 'node:fs';
import { callSource } from '@kivostrell/desktop-runtime';
import type { RunOptions } from '@kivostrell/desktop-runtime/interface';
import { messageOf } from '../../contracts/message-of.ts';
import {
  MAX_SELECTORS,
  type ProbeQueryResult,
  type ProbeStorage,
} from '../../contracts/probe/provider.ts';
import { isText } from '../../contracts/records.ts';
import { runOffline } from '../app-content/offline-page.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { getAppDatabases, getPersistentAppDbPath } from '../host-services/app-databases.ts';
import { evaluate, interruptIfHung } from './evaluate.ts';
import { querySelectors, readLocalStorage } from './page-scripts.ts';

const SCRIPT_TIMEOUT_MS = 3_000;
const SCRIPT_TIMEOUT_MAX_MS = 600_000;
const SCRIPT_RESULT_MAX_BYTES = 65_536;
const SNAPSHOT_KEY_BUDGET = 200;
const MAX_STORED_VALUE_LENGTH = 1_024;
const forbiddenInScript = /\b(?:process|require|import\s|Function\s*\()/;

export async function runQuery(
  entry: AppViewEntry,
  given: unknown,
  includeHtml: boolean,
): Promise<ProbeQueryResult[]> {
  const selectors = Array.isArray(given) ? given.slice(0, MAX_SELECTORS).map(String) : [];
  return evaluate<ProbeQueryResult[]>(
    entry,
    callSource(querySelectors, selectors, includeHtml),
  ).catch(() => selectors.map((selector) => ({ selector, found: false })));
}

/** Code with a semicolon or a line break is a function body; any other is an expression. */
export async function runScript(
  entry: AppViewEntry,
  code: unknown,
  requestedMs: unknown,
  isOffline: boolean,
): Promise<string> {
  if (!isText(code)) return 'ERROR: code is required';
  if (forbiddenInScript.test(code)) return 'ERROR: forbidden pattern in script';
  const isExpression = !/[;\n]|^return\b/.test(code.trim());
  const body = isExpression ? `return (${code}\n);` : `${code}\n;return 'OK';`;
  const script = `(async () => {${body}})().catch((error) => 'ERROR: ' + (error?.message ?? error))`;
  const timeoutMs =
    typeof requestedMs === 'number'
      ? Math.max(1, Math.min(requestedMs, SCRIPT_TIMEOUT_MAX_MS))
      : SCRIPT_TIMEOUT_MS;
  try {
    const run = (options?: RunOptions) => {
      // To begin to wait is to do more than read.
      const source = options?.onlyReads ? `(() => {${body}})()` : script;
      return evaluate(entry, source, timeoutMs, options);
    };
    const value = await (isOffline ? runOffline(entry.appId, entry.page, run) : run());
    return (typeof value === 'string' ? value : (JSON.stringify(value) ?? '')).slice(
      0,
      SCRIPT_RESULT_MAX_BYTES,
    );
  } catch (error) {
    await interruptIfHung(entry);
    return `ERROR: ${messageOf(error)}`;
  }
}

export async function runStorage(entry: AppViewEntry): Promise<ProbeStorage> {
  const script = callSource(readLocalStorage, SNAPSHOT_KEY_BUDGET, MAX_STORED_VALUE_LENGTH);
  const [stored, counts] = await Promise.all([
    evaluate<[string, string][]>(entry, script).catch(() => []),
    countRows(entry.appId).catch(() => []),
  ]);
  return { localStorage: Object.fromEntries(stored), sqliteRows: Object.fromEntries(counts) };
}

async function countRows(appId: string): Promise<[string, number][]> {
  const databases = getAppDatabases();
  // A query would create a database for an app that has none.
  if (!databases.isOpen(appId) && !existsSync(getPersistentAppDbPath(appId))) return [];
  const { rows } = await databases.query(
    appId,
    "SELECT name FROM sqlite_master WHERE type='table' LIMIT 20",
  );
  const tables = rows.map(({ name }) => String(name)).filter((name) => !name.startsWith('sqlite_'));
  const counts = await Promise.allSettled(
    tables.map(async (name): Promise<[string, number]> => {
      const result = await databases.query(
        appId,
        `SELECT COUNT(*) AS n FROM "${name.replaceAll('"', '""')}"`,
      );
      return [name, Number(result.rows[0]?.n ?? 0)];
    }),
  );
  return counts.flatMap((count) => (count.status === 'fulfilled' ? [count.value] : []));
}
