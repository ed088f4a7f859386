// Opens a copy of an installed app with copies of its data, for tests and probes to operate.
import { existsSync } from 'node:fs';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { messageOf } from '../../contracts/message-of.ts';
import { markUnattended } from '../app-access/unattended.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import {
  addTrialCopy,
  findTrialFolder,
  removeTrialCopy,
  type TrialCopyData,
} from '../app-home/trial-copies.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { endAppProcesses } from '../host-process/entry.ts';
import { getAppDatabases, getPersistentAppDbPath } from '../host-services/app-databases.ts';
import { listAppEntries } from '../host-services/app-storage.ts';
import { emulateFocus } from '../page-debugger/emulate-focus.ts';
import { removeTrialFolders } from './entry.ts';
import { keepRendering } from './keep-rendering.ts';
import { clearSession, confineSession, returnSession, takeSession } from './session.ts';
import { WebStorageCopy } from './web-storage.ts';

export interface TrialCopy {
  /** The temporary app id. The page routes of the CLI bridge, app views and host services take it. */
  readonly id: string;
  readonly appId: string;
  /** Where the copy's page writes its files. */
  readonly filesDir: string;
  /** What its page tried to change outside of it, in vain. */
  readonly heldBack: ReadonlySet<string>;
  /** The copy takes no more calls at once; its removal goes on. Never throws; safe to call twice. */
  close(): void;
}

export interface TrialOptions {
  /** For an app that the user has just asked for: it may change things at the servers named here. */
  newAppRequest?: string | undefined;
  /** Run the edited files, whichever version the user sees. */
  isOfBranch?: boolean;
  /** As for a new user: without the app's data, and with a blank page until it is loaded anew. */
  isEmpty?: boolean;
  signal?: AbortSignal | undefined;
}

const SQLITE_BUSY = 5;
const SQLITE_LOCKED = 6;
/** Everything in one step; a write between two steps would start the copy over. */
const inOneStep = { rate: 2 ** 30 };

/** The copy's page has loaded, in a view that is never shown. */
export async function openTrialCopy(
  appId: string,
  { newAppRequest, isOfBranch = false, isEmpty = false, signal }: TrialOptions = {},
): Promise<TrialCopy> {
  signal?.throwIfAborted();
  const manager = getAppViewManager();
  if (!manager) throw new Error('NO_MANAGER: there is no window');
  // Waits out a merge, during which the app's folders are being moved.
  await withContainerLock(appId, removeTrialFolders);
  const data = addTrialCopy({ appId, newAppRequest, isOfBranch, isEmpty, session: takeSession() });
  const endUnattended = markUnattended(data.id);
  let isClosed = false;
  const copy: TrialCopy = {
    id: data.id,
    appId,
    filesDir: appFilesDir(data.id),
    heldBack: data.heldBack,
    close() {
      if (isClosed) return;
      isClosed = true;
      removeTrialCopy(data.id);
      void removeData(data).finally(endUnattended);
    },
  };
  signal?.addEventListener('abort', copy.close);
  try {
    data.preparePage = (page) => {
      page.setMuted(true);
      Promise.all([emulateFocus(page), keepRendering(page)]).catch(() => {});
    };
    if (isEmpty) confineSession(data, onlyFirstIsBlank());
    else await copyData(data);
    signal?.throwIfAborted();
    // Layouts and screenshots are to be those that the user has.
    manager.surfaces.setBounds(data.id, manager.surfaces.boundsOf(appId));
    await manager.ensureAppLoaded(data.id);
    return copy;
  } catch (error) {
    copy.close();
    throw error;
  } finally {
    signal?.removeEventListener('abort', copy.close);
  }
}

function onlyFirstIsBlank() {
  let isBlank = true;
  return async () => {
    const document = { isBlank };
    isBlank = false;
    return document;
  };
}

async function copyData(data: TrialCopyData): Promise<void> {
  const webStorage = new WebStorageCopy(data.appId, data.newAppRequest !== undefined);
  data.fillLargeStorage = async (page) => {
    const mustLoadAgain = await webStorage.fillLargeStorage(page);
    data.lacksData = webStorage.isPartial;
    return mustLoadAgain;
  };
  confineSession(data, () => webStorage.nextDocument());
  await Promise.all([copyValues(data), copyDatabase(data)]);
}

async function copyValues({ appId, values }: TrialCopyData): Promise<void> {
  for (const { key, value } of await listAppEntries(appId)) values.set(key, value);
}

async function copyDatabase({ id, appId }: TrialCopyData): Promise<void> {
  const path = getPersistentAppDbPath(appId);
  if (!existsSync(path)) return;
  const target = getPersistentAppDbPath(id);
  await mkdir(dirname(target), { recursive: true });
  try {
    using source = new DatabaseSync(path, { timeout: 1_000, readOnly: true });
    await backup(source, target, inOneStep);
  } catch (error) {
    console.warn(`[trial-copy] the database of ${appId} was not copied:`, messageOf(error));
    // While it is locked, its files are still readable. A damaged one would be reported to the user.
    const isLocked = [SQLITE_BUSY, SQLITE_LOCKED].includes((error as { errcode: number }).errcode);
    await rm(target, { force: true });
    if (isLocked)
      await Promise.all(
        ['', '-wal'].map((end) => copyFile(path + end, target + end).catch(() => {})),
      );
  }
}

async function removeData({ id, session }: TrialCopyData): Promise<void> {
  const attempt = async (step: () => unknown) => {
    try {
      await step();
    } catch (error) {
      console.warn(`[trial-copy] ${id} was not removed completely:`, messageOf(error));
    }
  };
  const manager = getAppViewManager();
  const page = manager?.getViewEntry(id)?.page;
  const isCleared = page !== undefined && (await clearSession(session, page));
  await attempt(() => manager?.destroyView(id));
  manager?.surfaces.forget(id);
  manager?.contexts.forget(id);
  await attempt(() => endAppProcesses(id));
  await attempt(() => getAppDatabases().close(id));
  const folder = findTrialFolder(id);
  if (folder) await attempt(() => rm(folder, { recursive: true, force: true, maxRetries: 3 }));
  // A hung page can't be unloaded, but once it is gone the session clears as well.
  await attempt(() => returnSession(session, isCleared));
}
