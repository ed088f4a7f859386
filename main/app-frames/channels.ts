// A framed document becomes an ordinary caller of kind "app", so that it meets the same handlers and
// checks as a page in a view.
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageState } from '@kivostrell/desktop-runtime/interface';
import type { AppFrameAppearance, AppFramePushes } from '../../contracts/ipc/app-frame.ts';
import { isRecord } from '../../contracts/records.ts';
import { onAppShown } from '../agent-schedules/entry.ts';
import { findManifest } from '../app-bridge/app-rights.ts';
import { clearExternalRootCache } from '../app-bridge/entry.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import {
  addFramedPage,
  closeFrame,
  type FramedPage,
  findFramedPage,
  noteFramedPageReady,
  openFrame,
} from '../app-views/framed-pages.ts';
import { type KeptState, readPageSource } from '../app-views/loading/kept-state.ts';
import { buildRuntimeContextManifest } from '../app-views/page/page-context.ts';
import { openOutside } from '../app-views/page/page-events.ts';
import { readyAfterLoadMs } from '../app-views/page/readiness.ts';
import { PAGE_TIMEOUT_MS, withTimeout } from '../app-views/timeouts.ts';
import { getMainWindow } from '../core/main-window.ts';
import { APP_FRAMES_ADDRESS } from '../core/shell-address.ts';
import { deviceBroker } from '../device/entry.ts';
import { sendAppStorage } from '../host-services/app-storage.ts';
import {
  type Caller,
  dispatchCall,
  dispatchSend,
  handleFrom,
  handleOrReject,
  receive,
} from '../ipc/registry.ts';
import { followDeclaredJobs } from '../runtime/entry.ts';
import { preparePage } from './frame-content.ts';
import { replaceBothPages, whenFrameIdle } from './frame-work.ts';
import { leaveView } from './hidden-view.ts';
import { toKeptState } from './moved-state.ts';

interface FramedDocument extends FramedPage {
  keepState(state: PageState): void;
  /** False if the page has no field for the text. Null if the user has gone elsewhere in the shell. */
  continueTyping(text: string | null): Promise<boolean>;
  noteTyped(isTaken: boolean): void;
  end(): void;
}

const STATE_TIMEOUT_MS = 1_500;

const documents = new Map<string, FramedDocument>();
const findDocument = (page: Caller) => documents.values().find((one) => one === page);

export function registerChannels(): void {
  handleFrom('app-frame:open', ['shell'], async (shell, appId) => {
    // Once the frame has a page, a view beside it is only the agent's.
    if (!findFramedPage(appId) && !(await leaveView(appId))) return false;
    openFrame(shell, appId);
    return true;
  });
  handleOrReject('app-frame:prepare', preparePage);
  handleOrReject('app-frame:when-idle', whenFrameIdle);
  receive('app-frame:close', (_shell, appId) => {
    closeFrame(appId);
    void continueIn(appId, async () => false);
    // As when a view closes. A view that tools have opened beside the frame keeps its devices.
    if (!getAppViewManager()?.getViewEntry(appId)) deviceBroker.current?.unregisterApp(appId);
  });
  receive('app-frame:attach', attach);
  receive('app-frame:detach', (_shell, documentId) => documents.get(documentId)?.end());
  receive(
    'app-frame:keep-state',
    (page, state) => {
      if (isRecord(state)) findDocument(page)?.keepState(state as unknown as PageState);
    },
    ['app'],
  );
  handleFrom('app-frame:hold-keys', ['app'], async (page) => {
    const document = findDocument(page);
    if (document) await getMainWindow()?.page.holdKeysOfFrame(frameAddressOf(document.appId));
  });
  receive('app-frame:typed', (page, isTaken) => findDocument(page)?.noteTyped(isTaken), ['app']);
  receive('app-frame:ready', (_shell, documentId, appearance, mayTakeKeyboard) => {
    const document = documents.get(documentId);
    if (!document) return;
    void continueIn(document.appId, async (text) => {
      const isTaken = document.continueTyping(mayTakeKeyboard ? text : null);
      return mayTakeKeyboard && isTaken;
    });
    getAppViewManager()?.loader.keptStates.delete(document.appId);
    deliverContext(document, appearance)
      .catch((error) => console.warn(`[app-frames] ${document.appId} got no context:`, error))
      .then(() => sleep(readyAfterLoadMs))
      .then(() => {
        noteFramedPageReady(document);
        onAppShown(document.appId);
        return followDeclaredJobs(document.appId);
      })
      .catch((error) => console.warn(`[app-frames] jobs of ${document.appId}:`, error));
  });
  receive('app-frame:open-link', (_shell, documentId, url) => {
    const document = documents.get(documentId);
    if (document) openOutside(document.appId, url, 'link');
  });
  receive('app-frame:send', (_shell, documentId, channel, args) => {
    const document = documents.get(documentId);
    if (document) dispatchSend(document, channel, args);
  });
  handleOrReject('app-frame:call', (documentId, channel, args) => {
    const document = documents.get(documentId);
    if (!document) throw new Error('CONNECTION_LOST: the page is gone');
    return dispatchCall(document, channel, args);
  });
}

const frameAddressOf = (appId: string) => `${APP_FRAMES_ADDRESS}${appId}/`;

const continueIn = async (appId: string, continueTyping: (text: string) => Promise<boolean>) =>
  getMainWindow()?.page.continueInFrame(frameAddressOf(appId), continueTyping);

function attach(shell: Caller, documentId: string, appId: string): void {
  if (!shell.isAlive()) return;
  const goneListeners = new Set<() => void>();
  const isAlive = () => documents.has(documentId);
  const stopWatching = shell.onGone(end);
  const stopWatchingFrames = getMainWindow()?.page.on('frame-crashed', ({ url }) => {
    if (!url.startsWith(frameAddressOf(appId))) return;
    document.send('kivo:crashed', null);
    end();
  });
  let isExpired = false;
  const source = readPageSource(appId);
  let reader: PromiseWithResolvers<KeptState | undefined> | undefined;
  const typed = Promise.withResolvers<boolean>();
  const document: FramedDocument = {
    kind: 'app',
    appId,
    frameId: `framed-${documentId}`,
    isAlive,
    end,
    expire() {
      if (!isExpired) void replaceBothPages(document);
      isExpired = true;
    },
    readState() {
      reader ??= Promise.withResolvers();
      document.send('kivo:read-state', null);
      return withTimeout(reader.promise, STATE_TIMEOUT_MS, 'page state').catch(() => undefined);
    },
    async keepState(page) {
      const state = toKeptState(appId, page, await source);
      const loader = getAppViewManager()?.loader;
      if (reader) reader.resolve(state);
      // The page goes, and no view has taken its place yet.
      else if (!getAppViewManager()?.getViewEntry(appId)) loader?.keptStates.set(appId, state);
      reader = undefined;
    },
    continueTyping(text) {
      document.send('kivo:typed', text);
      return withTimeout(typed.promise, PAGE_TIMEOUT_MS, 'typing').catch(() => false);
    },
    noteTyped: typed.resolve,
    send(channel, payload) {
      const push: AppFramePushes['app-frame:push'] = { documentId, channel, payload };
      return isAlive() && shell.send('app-frame:push', push);
    },
    onGone(listener) {
      const entry = () => listener();
      goneListeners.add(entry);
      const remove = () => goneListeners.delete(entry);
      if (!isAlive()) queueMicrotask(() => remove() && entry());
      return () => void remove();
    },
  };
  documents.set(documentId, document);
  addFramedPage(document);
  // A load may bring a new manifest.
  void clearExternalRootCache(appId);

  function end(): void {
    stopWatching();
    stopWatchingFrames?.();
    reader?.resolve(undefined);
    typed.resolve(false);
    if (documents.delete(documentId)) for (const listener of [...goneListeners]) listener();
  }
}

async function deliverContext(document: FramedDocument, { locale, theme }: AppFrameAppearance) {
  const { appId } = document;
  const manifests = buildRuntimeContextManifest(appId, findManifest(appId) ?? { id: appId });
  document.send('kivo:init', { ...manifests, locale, theme, filesDir: appFilesDir(appId) });
  await sendAppStorage(appId, { isThere: document.isAlive, send: document.send });
}
