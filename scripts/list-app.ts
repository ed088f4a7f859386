// Shows what there is of an app: its copies, its trash and the newest entries of its logs.
//   node scripts/list-app.ts                   all apps
//   node scripts/list-app.ts APP_ID [ENTRIES]  one app with so many log entries (10)
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { inspectAppLayout } from '../main/app-branch/app-layout.ts';
import { getAppsRoot, readAppRevFast } from '../main/app-branch/app-paths.ts';
import { buildAppLayoutForBranchOps } from '../main/app-branch/branch-deps.ts';
import { newestComparableFileMtimeMs } from '../main/app-branch/hash.ts';
import { readMeta } from '../main/app-branch/meta.ts';
import { computeDirSize, listTrashEntries } from '../main/app-branch/trash-gc.ts';
import { type JsonlEntry, readJsonlTail } from '../main/logs/log-reader.ts';

const [appId, entries = '10'] = process.argv.slice(2);
if (appId === undefined) await listApps();
else if (existsSync(buildAppLayoutForBranchOps(appId).appPath))
  await showApp(appId, Number(entries));
else {
  console.error(`There is no app "${appId}" in ${getAppsRoot()}.`);
  process.exitCode = 1;
}

async function listApps(): Promise<void> {
  const folders = await readdir(getAppsRoot(), { withFileTypes: true }).catch(() => []);
  const ids = folders.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  console.log(ids.length > 0 ? ids.join('\n') : `There are no apps in ${getAppsRoot()}.`);
}

async function showApp(id: string, count: number): Promise<void> {
  const { appPath, mainPath, branchPath, trashPath } = buildAppLayoutForBranchOps(id);
  const op = (await readMeta(appPath))?.in_progress_op;
  console.log(`${id}: revision ${readAppRevFast(id)}, layout ${inspectAppLayout(id).layout}`);
  if (op) console.log(`A ${op.type} of ${op.ts} stopped at step ${op.step}.`);

  console.log('\nCopies');
  for (const [name, path] of Object.entries({ main: mainPath, branch: branchPath })) {
    const changedMs = await newestComparableFileMtimeMs(path);
    const changed = changedMs ? `changed ${new Date(changedMs).toISOString()}` : 'none';
    print(name, size(await computeDirSize(path)), changed);
  }
  console.log('\nTrash');
  for (const { name, bytes } of await listTrashEntries(trashPath)) print(name, size(bytes));

  console.log('\nNewest log entries');
  for (const entry of await readNewest(id, count)) {
    const { schema_version: _, event_id: __, app_id: ___, ts, event_type, seq, ...rest } = entry;
    print(`${seq}`, `${ts}`, `${event_type}`, JSON.stringify(rest));
  }
}

/** One sequence runs through all logs of an app. */
async function readNewest(id: string, n: number): Promise<JsonlEntry[]> {
  const logs = ['lifecycle', 'rev-log', 'feedback', 'runtime-errors', 'violations'] as const;
  const found = (await Promise.all(logs.map((log) => readJsonlTail(id, log, { n })))).flat();
  return found.sort((a, b) => Number(a.seq ?? 0) - Number(b.seq ?? 0)).slice(-n);
}

function size(bytes: number): string {
  return `${bytes.toLocaleString('en')} bytes`;
}

function print(...columns: string[]): void {
  console.log(`  ${columns.join('  ')}`);
}
