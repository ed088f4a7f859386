import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ScannedAppEntry } from '../../../contracts/ipc/apps-index.ts';
import { appIdOf } from './app-entry.ts';
import type { PendingApp } from './pending-slice.ts';

const DAY_MS = 86_400_000;
const NOTES = 'app.local.notes';
const TIMER = 'app.local.timer';

import { MemoryStorage } from '../../../testing/memory-storage.ts';

let storage: MemoryStorage;
let disk: Map<string, ScannedAppEntry>;
let main: ReturnType<typeof fakeMainProcess>;

function fakeMainProcess() {
  return {
    appsIndexList: vi.fn(async () => [...disk.values()]),
    appHtmlRead: async (appId: string) => (disk.has(appId) ? `<h1>${appId}</h1>` : null),
    appHtmlDelete: vi.fn(
      async (appId: string): Promise<object> => ({ ok: disk.delete(appId) || true }),
    ),
    kivoagentReadAppFile: vi.fn(async (): Promise<string | null> => null),
    kivoagentRefreshAppFromDisk: vi.fn(
      async (appId: string): Promise<object> =>
        disk.has(appId) ? { ok: true, entry: disk.get(appId) } : { ok: false, error: 'not found' },
    ),
    appViewOpenInNewWindow: vi.fn(async () => ({ ok: false, error: 'NOT_FOUND' })),
  };
}

function install(appId: string, fields: Partial<ScannedAppEntry['package']> = {}): void {
  const time = new Date().toISOString();
  const prompt = { seed: { goal: '' }, current: { goal: '' } };
  const appPackage = { manifest: { id: appId, name: appId }, prompt, ...fields };
  disk.set(appId, {
    appId,
    package: appPackage,
    status: 'active',
    installedAt: time,
    updatedAt: time,
  });
}

/** A new page on the same storage and disk. */
async function start() {
  vi.resetModules();
  const { useAppStore } = await import('./app-store.ts');
  const { useUIStore } = await import('../ui/ui-store.ts');
  const { handleInstallNotice } = await import('./install-notices.ts');
  const state = useAppStore.getState;
  state().hydrateFromStorage();
  await state().reconcileFromDiskIndex();
  const ids = () => state().getOrderedApps().map(appIdOf);
  return { useAppStore, state, ids, ui: useUIStore.getState, notify: handleInstallNotice };
}

beforeEach(() => {
  vi.useFakeTimers();
  [storage, disk, main] = [new MemoryStorage(), new Map(), fakeMainProcess()];
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('sessionStorage', new MemoryStorage());
  vi.stubGlobal('desktopAPI', main);
  vi.stubGlobal('window', new EventTarget());
});
afterEach(() => vi.useRealTimers());

test('disk records are normalized, pages stay out of storage, and an unchanged disk wakes nobody', async () => {
  storage
    .set('kivostrell-installed-apps', '[null, {"package": 1}]')
    .set('kivostrell-app-groups-v1', '{');
  install(NOTES, {
    manifest: { id: 'other', name: { en: 'Unfinished: Notes', 'zh-CN': '未完成：' } },
  });
  const { state, useAppStore } = await start();
  expect(state().getApp(NOTES)?.package).toMatchObject({
    manifest: { id: NOTES, name: { en: 'Notes', 'zh-CN': NOTES }, version: '1.0.0' },
    html: `<h1>${NOTES}</h1>`,
  });
  expect(storage.get('kivostrell-installed-apps')).not.toContain('<h1>');
  const listener = vi.fn();
  useAppStore.subscribe(listener);
  await state().reconcileFromDiskIndex();
  expect(listener).not.toHaveBeenCalled();
});

test('a failed scan keeps the list, and a slow one keeps an app that arrived meanwhile', async () => {
  install(NOTES);
  await start();
  main.appsIndexList.mockRejectedValueOnce(new Error('EIO'));
  const { state, ids, notify } = await start();
  expect(state().getApp(NOTES)?.status).toBe('active');

  // The page has lost the deletion of the only app in a crash.
  const listed = [...storage];
  disk.delete(NOTES);
  main.kivoagentRefreshAppFromDisk.mockResolvedValueOnce({
    ok: false,
    error: 'DELETED: by the user',
  });
  expect((await start()).ids()).toEqual([]);
  for (const [key, value] of listed) storage.set(key, value);
  install(NOTES);

  // The scan leaves out an app whose files it cannot read at that moment.
  install(TIMER);
  await start();
  main.appsIndexList.mockResolvedValueOnce([...disk.values()].slice(0, 1));
  main.kivoagentReadAppFile.mockResolvedValue('{}');
  expect((await start()).ids()).toEqual([NOTES, TIMER]);
  main.kivoagentReadAppFile.mockResolvedValue(null);
  disk.delete(TIMER);

  const slowScan = Promise.withResolvers<ScannedAppEntry[]>();
  const staleListing = [...disk.values()];
  main.appsIndexList.mockReturnValueOnce(slowScan.promise);
  const reconciling = state().reconcileFromDiskIndex();
  install(TIMER, { setup: { app_mode: 'ready' } });
  await notify({ appId: TIMER, op: 'update', action: 'none' });
  slowScan.resolve(staleListing);
  await reconciling;
  expect(ids()).toEqual([NOTES, TIMER]);
  expect(state().getApp(TIMER)?.package.setup).toEqual({ app_mode: 'ready' });
});

test('an app whose files cannot be deleted stays hidden until it is installed again, without its old name', async () => {
  install(NOTES);
  install(TIMER);
  const { state } = await start();
  state().renameApp(NOTES, ' Diary ');
  main.appHtmlDelete.mockResolvedValue({ ok: false, error: 'EBUSY' });
  expect(await state().deleteApp(NOTES)).toBe(true);
  expect(state().failedDeletions).toEqual([{ appId: NOTES, appName: 'Diary', error: 'EBUSY' }]);
  const restarted = await start();
  expect(restarted.ids()).toEqual([TIMER]);
  const unfinished = [{ appId: NOTES, appName: NOTES, error: '' }];
  expect(restarted.state().failedDeletions, 'its background work goes on').toEqual(unfinished);

  vi.advanceTimersByTime(1);
  install(NOTES);
  const again = await start();
  expect(again.state().getApp(NOTES)?.package.manifest.name).toBe(NOTES);
  main.appHtmlDelete.mockClear();
  await again.state().retryDeletion({ appId: NOTES, appName: 'Diary', error: 'EBUSY' });
  expect(main.appHtmlDelete).not.toHaveBeenCalled();
});

test('an app that is read from disk during its deletion does not return to the list', async () => {
  install(NOTES);
  install(TIMER);
  const { state, ids } = await start();
  // Closing the editor and a late install notice both read the app again.
  main.appHtmlDelete.mockImplementation(async (appId) => {
    expect(await state().refreshAppFromDisk(appId)).toBe(true);
    return { ok: disk.delete(appId) };
  });
  await state().deleteApp(NOTES);
  expect(ids()).toEqual([TIMER]);

  main.appHtmlDelete.mockImplementation(async (appId) => {
    install(appId);
    await state().refreshAppFromDisk(appId);
    return { ok: true };
  });
  await state().deleteApp(TIMER);
  expect(ids(), 'installed again meanwhile').toEqual([TIMER]);

  // The scan at the start began before the deletion.
  const slowScan = Promise.withResolvers<ScannedAppEntry[]>();
  main.appsIndexList.mockReturnValueOnce(slowScan.promise);
  const listing = [...disk.values()];
  const reconciling = state().reconcileFromDiskIndex();
  main.appHtmlDelete.mockImplementation(async (appId) => ({ ok: disk.delete(appId) }));
  vi.advanceTimersByTime(1);
  await state().deleteApp(TIMER);
  slowScan.resolve(listing);
  await reconciling;
  expect(state().failedDeletions).toEqual([]);
});

test("renaming an app keeps what the agent has changed in the branch copy's manifest", async () => {
  install(NOTES);
  const { state } = await start();
  const edited = { id: NOTES, name: NOTES, network_allow: ['https://api.example'] };
  main.kivoagentReadAppFile.mockResolvedValue(JSON.stringify({ manifest: edited }));
  const appManifestWrite = vi.fn(async (_appId: string, _manifest: string) => ({ ok: true }));
  vi.stubGlobal('desktopAPI', { ...main, appManifestWrite });
  state().renameApp(NOTES, 'Diary');
  await vi.waitFor(() => expect(appManifestWrite).toHaveBeenCalled());
  expect(JSON.parse(appManifestWrite.mock.lastCall?.[1] ?? '')).toEqual({
    ...edited,
    name: 'Diary',
  });
});

test('a created app takes the place of the viewed draft, and deleting it deletes both', async () => {
  install(TIMER);
  const { state, ids, ui, notify } = await start();
  const draftId = state().createDraftApp();
  ui().selectKivo(draftId);
  install(NOTES);
  await notify({ appId: NOTES, op: 'create', action: 'focus', runId: 'run-1' });
  expect([ids(), ui().selectedAppId]).toEqual([[draftId, TIMER, NOTES], draftId]);

  // A draft that the user has begun makes way for nothing but its own app.
  const { changeDraftInput } = await import('../authoring/draft-inputs.ts');
  const typed = [{ text: 'A timer' }, { text: '' }];
  for (const input of typed) {
    changeDraftInput(draftId, () => input);
    await notify({ appId: NOTES, op: 'create', action: 'focus' });
    expect([ids().includes(draftId), ui().selectedAppId]).toEqual([input.text !== '', NOTES]);
    if (input.text) ui().selectKivo(draftId);
  }
  expect(ids()).toEqual([NOTES, TIMER]);
  expect(main.appViewOpenInNewWindow).toHaveBeenCalledTimes(1);

  const again = await start();
  expect(again.ids()).toEqual([NOTES, TIMER]);
  const { useChatStore } = await import('../chat/chat-store.ts');
  const chats = useChatStore.getState();
  chats.addMessage(`edit:${NOTES}:kivoagent-1`, { role: 'assistant', content: 'Repaired' });
  const { saveSdkTranscriptSnapshot } = await import('../authoring/transcript-snapshots.ts');
  const { queueSdkAuthoringFollowup } = await import('../authoring/create-session.ts');
  saveSdkTranscriptSnapshot(NOTES, [{ text: 'its builder chat' }]);
  queueSdkAuthoringFollowup(NOTES, 'a prompt that waits');
  queueSdkAuthoringFollowup(TIMER, 'another');
  await again.state().deleteApp(NOTES);
  const stored = JSON.stringify([...storage]);
  expect(stored).toContain('another');
  expect(stored).not.toMatch(/its builder chat|a prompt that waits/);
  expect(main.appHtmlDelete.mock.calls.flat()).toEqual([NOTES, draftId]);
  expect(chats.getMessages(`edit:${NOTES}:kivoagent-1`)).toEqual([]);
});

test('an app created from outside is offered to the App Window for about ten seconds', async () => {
  const { notify } = await start();
  install(NOTES);
  await notify({ appId: NOTES, op: 'create', action: 'focus' });
  await vi.advanceTimersByTimeAsync(9_749);
  expect(main.appViewOpenInNewWindow).toHaveBeenCalledTimes(23);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(main.appViewOpenInNewWindow).toHaveBeenCalledTimes(24);
});

test('a transcript brings its draft back, which lasts seven days or until it is installed', async () => {
  storage.set('kivostrell_sdk_transcript:APP-Z1', '[{"id":"1"},{"id":"2"}]');
  storage.set('kivostrell_sdk_transcript:APP-Z2', '[]');
  expect((await start()).ids()).toEqual(['APP-Z1', 'APP-Z2']);

  vi.advanceTimersByTime(7 * DAY_MS - 1);
  install('app.local.app-z1');
  storage.set('kivostrell_sdk_transcript:app.local.app-z1', '[{"id":"2"},{"id":"3"}]');
  expect((await start()).ids()).toEqual(['app.local.app-z1', 'APP-Z2']);
  expect(storage.get('kivostrell_sdk_transcript:app.local.app-z1')).toBe(
    '[{"id":"2"},{"id":"3"},{"id":"1"}]',
  );

  vi.advanceTimersByTime(1);
  await start();
  expect((await start()).ids()).toEqual(['app.local.app-z1']);
});

test('an app made in the builder counts as damaged without its page, and stays gone once removed', async () => {
  const appId = 'app.local.app-z1';
  install(appId);
  install(TIMER);
  storage.set(`kivostrell_sdk_transcript:${appId}`, '[{"id":"1"}]');
  await start();

  const installed = disk.get(appId);
  disk.delete(appId);
  main.kivoagentReadAppFile.mockResolvedValueOnce('{}');
  expect((await start()).state().getApp(appId)).toMatchObject({ corruption: 'page-missing' });

  await start();
  expect((await start()).ids()).toEqual([TIMER]);
  if (installed) disk.set(appId, installed);
  expect((await start()).ids()).toEqual([TIMER, appId]);
});

test('an app with an empty page is damaged, until its page is back', async () => {
  install(NOTES);
  const readPage = main.appHtmlRead;
  main.appHtmlRead = async () => '';
  const { state } = await start();
  const damage = { status: 'corrupted', corruption: 'page-missing' };
  expect(state().getApp(NOTES)).toMatchObject(damage);

  await state().refreshAppFromDisk(NOTES);
  expect(state().getApp(NOTES)).toMatchObject(damage);
  main.appHtmlRead = readPage;
  await state().refreshAppFromDisk(NOTES);
  expect(state().getApp(NOTES)?.status).toBe('active');

  main.appHtmlRead = async () => null;
  expect((await start()).state().getApp(NOTES)?.status, 'not read').toBe('active');
});

test('a failed placeholder leaves after three seconds unless it is retried, and few survive a restart', async () => {
  const { state } = await start();
  const setPending = (app_id: string, status: PendingApp['status'], ageMs = 0) =>
    state().setPendingApp({
      app_id,
      app_name: { 'zh-CN': '便签' },
      color: '#000000',
      kind: 'creating',
      status,
      created_at: Date.now() - ageMs,
    });
  setPending('failed', 'failed');
  setPending('retried', 'failed');
  setPending('retried', 'creating');
  setPending('stalled', 'stalled');
  setPending('old', 'creating', 3_597_000);
  vi.advanceTimersByTime(3_000);
  expect(state().pendingApps.map(({ app_id }) => app_id)).toEqual(['retried', 'stalled', 'old']);
  expect((await start()).state().pendingApps).toMatchObject([
    { app_id: 'retried', app_name: '便签', provider: 'kivoagent' },
  ]);
});
