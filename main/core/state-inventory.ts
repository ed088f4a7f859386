// A deleted or emptied file looks like first use to its reader. So the state files are listed at
// quit, and compared with that list before the next start touches them. The list is used only once:
// whatever the running program removes is never missed, and after a crash nothing is compared.
import { closeSync, globSync, openSync, readSync, rmSync, statSync } from 'node:fs';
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
      '{deleted-app-tombstones,device-grants,local-variants,tool-grants,update-channel-pref}.json',
      '*.{db,key,secret}',
      '{.kivostrell,feishu-bridge,wechat-bridge}/*.json',
      '{app-databases,apps,kivoagent,kivoagent/memory,kivoagent/.kivoagent/*}/*.db',
      'apps/*/{meta.json,share-storage.db}',
      'kivoagent/sessions/{*.json,*/*.jsonl}',
      '{a2a/*.jsonl,runtime/*.sqlite}',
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

let isWebStorageLost = false;

/** Reports what is gone since the last quit. Call it before the browser starts. */
export function checkStateFiles(): { isBrowserProfileDamaged: boolean } {
  const isRestored = restoreWebStorage();
  const inventory = readJsonObject(getInventoryFile());
  isWebStorageLost = false;
  if (!inventory) return { isBrowserProfileDamaged: false };
  const find = (name: GroupName, isLost: (path: string, size: number) => boolean) =>
    Object.entries(isRecord(inventory[name]) ? inventory[name] : {})
      .map(([file, size]) => ({ path: join(groups[name].getRoot(), file), size: Number(size) }))
      .filter(({ path, size }) => isLost(path, size));

  for (const { path } of [...find('userData', isGone), ...find('secrets', isGone)]) {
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
  const lists = Object.entries(groups).map(([name, { getRoot, patterns }]) => {
    const sizes = globSync(patterns, { cwd: getRoot() })
      .map((file) => [file, sizeOf(join(getRoot(), file))])
      .filter(([, size]) => size);
    return [name, Object.fromEntries(sizes)];
  });
  // After a loss the user may restore a backup, whose files differ from these.
  const unlisted = isWebStorageLost ? { webStorage: {} } : {};
  try {
    const inventory = { ...Object.fromEntries(lists), ...unlisted };
    replaceFileSync(getInventoryFile(), JSON.stringify(inventory));
  } catch (error) {
    console.warn('[state] the list of state files was not saved:', messageOf(error));
  }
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

function sizeOf(path: string): number {
  try {
    return statSync(path).size;
  } catch {
    return 0;
  }
}
