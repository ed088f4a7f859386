// A deleted or emptied file looks like first use to its reader. So the state files are listed at
// quit, and compared with that list before the next start touches them. The list is used only once:
// whatever the running program removes is never missed, and after a crash nothing is compared.
import { createHash } from 'node:crypto';
import {
  closeSync,
  existsSync,
  globSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
} from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord } from '../../contracts/records.ts';
import { reportDamagedFile } from './damage-reports.ts';
import { getBrowserProfileDir, getDotFolder, getUserDataDir, WEB_PROFILE_FOLDER } from './paths.ts';
import { restoreWebStorage } from './web-storage-links.ts';

const getInventoryFile = () => join(getUserDataDir(), 'state-inventory.json');
const LEVEL_DB_FILES = '{CURRENT,MANIFEST-*,*.log,*.ldb}';

/** List no file that another process removes while the desktop is closed. */
const groups = {
  userData: {
    getRoot: getUserDataDir,
    patterns: [
      '{deleted-app-tombstones,device-grants,local-variants,tofu-certs,tool-grants,update-channel-pref}.json',
      '*.{db,key,secret}',
      '{.kivostrell,feishu-bridge,wechat-bridge}/*.json',
      '{app-databases,apps,kivoagent,kivoagent/memory,kivoagent/.kivoagent/*}/*.db',
      'apps/*/{meta.json,share-storage.db}',
      'kivoagent/{sessions/{*.json,*/*.jsonl},app-agents/*/*.json}',
      '{a2a/*.jsonl,runtime/*.sqlite,runtime/cron-approvals/*.json}',
    ],
  },
  secrets: {
    getRoot: () => join(getDotFolder(), 'app-data'),
    patterns: ['.secret-store-key', '*/secrets/*.json'],
  },
  webStorage: {
    getRoot: getBrowserProfileDir,
    // The folder's name is base64, so each slash in it adds a level. "def" is the compositor's own.
    patterns: [`Storage/ext/{*,*/*,*/*/*}=/!(def)/Local Storage/leveldb/${LEVEL_DB_FILES}`],
  },
  browserInstalls: {
    getRoot: getBrowserProfileDir,
    patterns: [`Sync Data/LevelDB/${LEVEL_DB_FILES}`],
  },
};
type GroupName = keyof typeof groups;

/** Archives and memory sticks round times to 2 seconds. */
const TIME_STEP_MS = 2000;

let isWebStorageLost = false;

/** Reports what is gone since the last quit. Call it before the browser starts. */
export function checkStateFiles(): { isBrowserProfileDamaged: boolean } {
  const isRestored = restoreWebStorage();
  const inventory = readJsonObject(getInventoryFile());
  isWebStorageLost = false;
  if (!inventory) return { isBrowserProfileDamaged: false };
  setForeignLogsAside(inventory.closedDatabases);
  const find = (name: GroupName, isLost: (path: string, size: number) => boolean) =>
    Object.entries(isRecord(inventory[name]) ? inventory[name] : {})
      .map(([file, size]) => ({ path: join(groups[name].getRoot(), file), size: Number(size) }))
      .filter(({ path, size }) => isLost(path, size));

  const lostSecrets = find('secrets', isGone);
  const secretsFolder = groups.secrets.getRoot();
  // It is outside the user data folder, so it can be forgotten when that is copied to another computer.
  // There, the program may have made another one, whose key can't read single files from here.
  const [before, now] = [inventory.keyHash, hashSecretKey()];
  const isFolderOther = !existsSync(secretsFolder) || (before && now && before !== now);
  const isFolderLost = lostSecrets.length > 0 && isFolderOther;
  if (isFolderLost) reportDamagedFile({ kind: 'secrets-missing', path: secretsFolder });
  for (const { path } of [...find('userData', isGone), ...(isFolderLost ? [] : lostSecrets)]) {
    console.warn(`[state] ${path} is missing or empty`);
    reportDamagedFile({ kind: 'missing', path });
  }
  isWebStorageLost = !isRestored && find('webStorage', isCutOrZeroed).length > 0;
  if (isWebStorageLost) {
    console.warn("[state] the browser's local storage is damaged or missing");
    reportDamagedFile({ kind: 'web-storage', path: join(getUserDataDir(), WEB_PROFILE_FOLDER) });
  }
  // A list that stayed would be compared again after a crash.
  rmSync(getInventoryFile(), { force: true });
  return { isBrowserProfileDamaged: find('browserInstalls', isCutOrZeroed).length > 0 };
}

/** Call it last, when the browser has ended. */
export function recordStateFiles(): void {
  const lists: Partial<Record<string, Record<string, number>>> = {};
  for (const [name, { getRoot, patterns }] of Object.entries(groups)) {
    const sizes = globSync(patterns, { cwd: getRoot() })
      .map((file) => [file, sizeOf(join(getRoot(), file))] as const)
      .filter(([, size]) => size);
    lists[name] = Object.fromEntries(sizes);
  }
  // After a loss the user may restore a backup, whose files differ from these.
  if (isWebStorageLost) lists.webStorage = {};
  const closedDatabases = Object.keys(lists.userData ?? {})
    .filter((file) => /\.(db|sqlite)$/.test(file))
    .map((file) => ({ file, path: join(getUserDataDir(), file) }))
    .filter(({ path }) => !sizeOf(`${path}-wal`))
    .map(({ file, path }) => [file, timeOf(path)]);
  lists.closedDatabases = Object.fromEntries(closedDatabases);
  try {
    replaceFileSync(getInventoryFile(), JSON.stringify({ ...lists, keyHash: hashSecretKey() }));
  } catch (error) {
    console.warn('[state] the list of state files was not saved:', messageOf(error));
  }
}

/**
 * A crash leaves the databases' logs. If a backup is then copied over the folder, they stay, and SQLite
 * would write the newer pages into the restored databases. A database that is still as it was closed
 * has no log of its own.
 */
function setForeignLogsAside(closedDatabases: unknown): void {
  for (const [file, time] of Object.entries(isRecord(closedDatabases) ? closedDatabases : {})) {
    const path = join(getUserDataDir(), file);
    const isAsClosed = Math.abs(timeOf(path) - Number(time)) <= TIME_STEP_MS;
    if (!isAsClosed || !sizeOf(`${path}-wal`)) continue;
    const kept = `${path}-wal.replaced-${Date.now()}`;
    renameSync(`${path}-wal`, kept);
    rmSync(`${path}-shm`, { force: true });
    console.warn(`[state] ${path} is from a backup; the log of the replaced one is now ${kept}`);
  }
}

/** Undefined if there is no key. */
function hashSecretKey(): string | undefined {
  const file = join(groups.secrets.getRoot(), '.secret-store-key');
  return sizeOf(file) ? createHash('sha256').update(readFileSync(file)).digest('hex') : undefined;
}

/** Other damage is left to the file's reader. */
const isGone = (path: string) => sizeOf(path) === 0;

/** The browser silently drops what it cannot read. */
function isCutOrZeroed(path: string, recordedSize: number): boolean {
  if (sizeOf(path) < recordedSize) return true;
  try {
    const head = Buffer.alloc(16);
    const file = openSync(path, 'r');
    readSync(file, head);
    closeSync(file);
    return !head.some(Boolean);
  } catch {
    return true;
  }
}

const sizeOf = (path: string) => statOf(path)?.size ?? 0;
const timeOf = (path: string) => statOf(path)?.mtimeMs ?? 0;

function statOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}
