// Lists the state of an app: its copies, its trash and the newest entries of its logs. It only
// reads, so the desktop may be running. With an older Node: `npx node scripts/list-app.ts`.
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { LOG_TYPES } from '../contracts/cli-bridge/messages.ts';
import { buildAppLayoutForBranchOps } from '../main/app-branch/branch-deps.ts';
import { getAppBranchFreshnessState } from '../main/app-branch/freshness.ts';
import { newestComparableFileMtimeMs } from '../main/app-branch/hash.ts';
import { readMeta } from '../main/app-branch/meta.ts';
import { planBootRecovery } from '../main/app-branch/recovery.ts';
import { computeDirSize, listTrashEntries } from '../main/app-branch/trash-gc.ts';
import { inspectAppLayout } from '../main/app-home/app-layout.ts';
import { getAppsRoot, readAppRevFast, sanitizeAppId } from '../main/app-home/app-paths.ts';
import { type JsonlEntry, MAX_TAIL, readJsonlTail } from '../main/logs/log-reader.ts';

/** Fields that are printed elsewhere or mean nothing to the reader. */
const omittedFields =
  /^(schema_?version|seq|event_id|ts|app_?id|event_type|type|content_hash|signature|kind|branchState|ledgerRev|backendId|capabilityVersion|evidenceRef)$/i;
const longestValue = 160;

const usage = `node scripts/list-app.ts                   all apps
node scripts/list-app.ts APP_ID [ENTRIES]  one app with its newest log entries (10, at most ${MAX_TAIL})`;

const [appId, entries = '10'] = process.argv.slice(2);
if (appId === undefined) await listApps();
else if (/^--?h(elp)?$/.test(appId)) console.log(usage);
else if (!/^\d+$/.test(entries)) fail(`"${entries}" is not a number of log entries.\n\n${usage}`);
else if (!isApp(appId)) fail(`There is no app "${appId}" in ${getAppsRoot()}.`);
else await showApp(sanitizeAppId(appId), Number(entries));

function isApp(id: string): boolean {
  const folder = sanitizeAppId(id);
  return /[^.]/.test(folder) && existsSync(join(getAppsRoot(), folder));
}

function fail(reason: string): void {
  console.error(reason);
  process.exitCode = 1;
}

async function listApps(): Promise<void> {
  const folders = await readdir(getAppsRoot(), { withFileTypes: true }).catch(() => []);
  const ids = folders.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  if (ids.length === 0) console.log(`There are no apps in ${getAppsRoot()}.`);
  printTable(ids.sort().map((id) => [id, `revision ${readAppRevFast(id)}`, copiesOf(id)]));
}

function copiesOf(id: string): string {
  const { hasMainIndex, hasBranchIndex, hasRootIndex } = inspectAppLayout(id);
  const copies = [hasMainIndex && 'main', hasBranchIndex && 'branch'].filter(Boolean).join(' and ');
  return copies || (hasRootIndex ? 'legacy layout' : 'no page');
}

async function showApp(id: string, count: number): Promise<void> {
  const { appPath, mainPath, branchPath, trashPath } = buildAppLayoutForBranchOps(id);
  console.log(`${id}: revision ${readAppRevFast(id)}, ${await stateOf(id)}\n${appPath}`);

  console.log('\nCopies');
  const copies = { main: mainPath, branch: branchPath };
  printTable(await Promise.all(Object.entries(copies).map(([name, path]) => rowOf(name, path))));

  console.log('\nTrash');
  const trash = await listTrashEntries(trashPath);
  printTable(trash.map(({ name, bytes }) => [name, sizeText(bytes)]));
  if (trash.length === 0) console.log('  empty');

  console.log('\nNewest log entries');
  const newest = await readNewest(id, count);
  for (const entry of newest) console.log(`  ${describe(entry)}`);
  if (newest.length === 0) console.log('  none');
}

async function stateOf(id: string): Promise<string> {
  const layout = buildAppLayoutForBranchOps(id);
  const meta = await readMeta(layout.appPath);
  const op = meta?.in_progress_op;
  const plan = await planBootRecovery(layout);
  if (plan.kind === 'manual') return `needs manual recovery: ${plan.reason}`;
  if (op) return `a ${op.type} of ${op.ts} is at step ${op.step}; the next start finishes it`;
  if (!meta?.hasMain) return 'never merged';
  const { branchStatus } = await getAppBranchFreshnessState(id, meta);
  return branchStatus === 'dirty' ? 'with edits to merge' : `branch ${branchStatus}`;
}

async function rowOf(name: string, path: string): Promise<string[]> {
  if (!existsSync(path)) return [name, 'none'];
  const changedMs = await newestComparableFileMtimeMs(path);
  const changed = changedMs ? [`changed ${new Date(changedMs).toISOString()}`] : [];
  return [name, sizeText(await computeDirSize(path)), ...changed];
}

/** All logs share one sequence; merge and discard records have none and are placed by time. */
async function readNewest(id: string, n: number): Promise<JsonlEntry[]> {
  const found = (await Promise.all(LOG_TYPES.map((log) => readJsonlTail(id, log, { n })))).flat();
  const events = found.filter(({ seq }) => seq !== undefined);
  events.sort((a, b) => Number(a.seq) - Number(b.seq));
  for (const record of found.filter(({ seq }) => seq === undefined)) {
    const next = events.findIndex(({ ts }) => String(ts) > String(record.ts));
    events.splice(next < 0 ? events.length : next, 0, record);
  }
  return n === 0 ? [] : events.slice(-n);
}

function describe(entry: JsonlEntry): string {
  // Error details are nested in `payload` and `sample`.
  const { payload, sample, ...own } = entry;
  const fields = Object.entries({ ...own, ...Object(sample), ...Object(payload) })
    .filter(([name]) => !omittedFields.test(name))
    .map(([name, value]) => {
      const text = typeof value === 'string' ? value : JSON.stringify(value);
      const line = text.replace(/\s+/g, ' ');
      return `${name}=${line.length > longestValue ? `${line.slice(0, longestValue)}…` : line}`;
    });
  return [entry.ts, entry.event_type ?? entry.type, ...fields].join('  ');
}

function sizeText(bytes: number): string {
  if (bytes < 10_000) return `${bytes} B`;
  return bytes < 10_000_000
    ? `${Math.round(bytes / 1000)} kB`
    : `${Math.round(bytes / 1_000_000)} MB`;
}

function printTable(rows: string[][]): void {
  const widths: number[] = [];
  for (const row of rows) {
    for (const [at, cell] of row.entries()) widths[at] = Math.max(widths[at] ?? 0, cell.length);
  }
  for (const row of rows) {
    console.log(`  ${row.map((cell, at) => cell.padEnd(widths[at] ?? 0)).join('  ')}`.trimEnd());
  }
}
