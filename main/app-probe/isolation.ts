// Rolls back what a probe makes an app store: in its local storage, key-value storage and database.
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { callSource } from '@kivostrell/desktop-runtime';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { readAppStorage, removeAppValue, setAppValue } from '../host-services/app-storage.ts';
import { acquireDebugger } from '../page-debugger/attachment.ts';
import { saveDatabase } from './database-backup.ts';
import { evaluate, interruptIfHung } from './evaluate.ts';
import { readLocalStorage, restoreLocalStorage } from './page-scripts.ts';

/** Many apps save only after a pause in the typing. */
const LATE_WRITE_WAIT_MS = 1_000;

interface SavedStore {
  hasChanged(): Promise<boolean>;
  restore(): Promise<void>;
}

/** The work doesn't start unless everything could be saved. */
export async function withIsolation<T>(entry: AppViewEntry, work: () => Promise<T>): Promise<T> {
  await entry.contextDelivered;
  const local = await saveLocalStorage(entry);
  const values = await saveValues(entry.appId);
  await using database = await saveDatabase(entry.appId);
  try {
    return await work();
  } finally {
    await sleep(LATE_WRITE_WAIT_MS);
    await interruptIfHung(entry);
    await rollBack(entry, local, [values, database]);
  }
}

async function rollBack(
  entry: AppViewEntry,
  inPage: SavedStore,
  inHost: SavedStore[],
): Promise<void> {
  const changes = await Promise.all(
    [inPage, ...inHost].map((store) => store.hasChanged().catch(() => true)),
  );
  if (!changes.includes(true)) return;

  const errors: unknown[] = [];
  const attempt = (step: Promise<unknown> | undefined) =>
    step?.catch((error) => errors.push(error));
  await attempt(inPage.restore());
  // The page holds the probe's changes in memory, and would store them again with its next save.
  await unload(entry).catch(() => {});
  for (const store of inHost) await attempt(store.restore());
  await attempt(getAppViewManager()?.reloadAppToEntry(entry.appId));
  if (errors.length > 0) {
    throw new Error(`probe_app: isolation restore failed: ${errors.map(messageOf).join('; ')}`);
  }
}

/** Scripts are off meanwhile: what the page saves as it closes could arrive after the roll-back. */
async function unload({ page }: AppViewEntry): Promise<void> {
  const release = await acquireDebugger(page);
  const switchScripts = (isOn: boolean) =>
    page.debugger.send('Emulation.setScriptExecutionDisabled', { value: !isOn });
  try {
    await switchScripts(false);
    await page.load('about:blank');
  } finally {
    await switchScripts(true).finally(release);
  }
}

async function saveLocalStorage(entry: AppViewEntry): Promise<SavedStore> {
  const read = () => evaluate<[string, string][]>(entry, callSource(readLocalStorage));
  const saved = await read();
  return {
    hasChanged: async () => !isDeepStrictEqual(new Map(await read()), new Map(saved)),
    restore: () => evaluate(entry, callSource(restoreLocalStorage, saved)),
  };
}

async function saveValues(appId: string): Promise<SavedStore> {
  const read = async () => new Map(Object.entries(await readAppStorage(appId)));
  const saved = await read();
  return {
    hasChanged: async () => !isDeepStrictEqual(await read(), saved),
    async restore() {
      const current = await read();
      for (const key of current.keys()) if (!saved.has(key)) await removeAppValue(appId, key);
      for (const [key, value] of saved) {
        if (isDeepStrictEqual(current.get(key), value)) continue;
        if (!(await setAppValue(appId, key, value)))
          throw new Error('the key-value storage is full');
      }
    },
  };
}
