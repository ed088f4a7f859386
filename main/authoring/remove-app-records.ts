import { readdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getServerFolders } from '../../contracts/authoring/server-folders.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import { isText } from '../../contracts/records.ts';
import { getDotFolder, getUserDataDir } from '../core/paths.ts';

type IsOwn = (id: string) => boolean;

/** Removes an app's workspaces, agent sessions, plans and run records, also those made under its draft id. */
export async function removeAppRecords(appId: string): Promise<void> {
  const isOwn: IsOwn = (id) => id === appId || toReverseDnsAppId(id) === appId;
  const { stagingRoot, draftsRoot, runStoreRoot, ledgerRoot, planRoot } = getServerFolders(
    getUserDataDir(),
    process.env,
  );
  const folders = [
    stagingRoot,
    draftsRoot,
    // Workspaces that were set aside, with the files that the user had attached.
    join(draftsRoot, '.history'),
    ledgerRoot,
    join(getDotFolder(), 'events'),
  ];
  const sessionFolders = [
    join(dirname(draftsRoot), 'sessions'),
    ...(await findEntries(join(runStoreRoot, 'sessions'), () => true)),
  ];
  const paths = await Promise.all([
    ...folders.map((folder) => findEntries(folder, isOwn)),
    ...sessionFolders.map((folder) => findEntries(folder, (name) => isOwn(withoutJson(name)))),
    findRecordFiles(runStoreRoot, 'runs', ['events'], isOwn),
    findRecordFiles(planRoot, 'plans', ['plan-events', 'todo-events'], isOwn),
  ]);
  for (const path of paths.flat()) await rm(path, { recursive: true, force: true, maxRetries: 3 });
}

/** The records that name the app, and their logs of the same name. */
async function findRecordFiles(root: string, folder: string, logFolders: string[], isOwn: IsOwn) {
  const files: string[] = [];
  for (const name of await listNames(join(root, folder))) {
    const path = join(root, folder, name);
    const record = await readFile(path, 'utf8')
      .then(JSON.parse)
      .catch(() => undefined);
    if (isText(record?.appId) && isOwn(record.appId)) {
      files.push(...logFolders.map((logs) => join(root, logs, `${withoutJson(name)}.jsonl`)), path);
    }
  }
  return files;
}

const listNames = (folder: string) => readdir(folder).catch((): string[] => []);
const findEntries = async (folder: string, isWanted: (name: string) => boolean) =>
  (await listNames(folder)).filter(isWanted).map((name) => join(folder, name));
const withoutJson = (name: string) => name.replace(/\.json$/, '');
