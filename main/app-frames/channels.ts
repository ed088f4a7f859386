// A framed document becomes an ordinary caller of kind "app", so that it meets the same handlers and
// checks as a page in a view.
import type { AppFrameAppearance, AppFramePushes } from '../../contracts/ipc/app-frame.ts';
import { findManifest } from '../app-bridge/app-rights.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { buildRuntimeContextManifest } from '../app-views/page/page-context.ts';
import { openOutside } from '../app-views/page/page-events.ts';
import { readAppStorage } from '../host-services/app-storage.ts';
import {
  type Caller,
  dispatchCall,
  dispatchSend,
  handleOrReject,
  receive,
} from '../ipc/registry.ts';
import { preparePage } from './frame-content.ts';

interface FramedDocument extends Caller {
  appId: string;
  end(): void;
}

const documents = new Map<string, FramedDocument>();

export function registerChannels(): void {
  handleOrReject('app-frame:prepare', preparePage);
  receive('app-frame:attach', attach);
  receive('app-frame:detach', (_shell, documentId) => documents.get(documentId)?.end());
  receive('app-frame:ready', (_shell, documentId, appearance) => {
    const document = documents.get(documentId);
    if (!document) return;
    deliverContext(document, appearance).catch((error) =>
      console.warn(`[app-frames] ${document.appId} got no context:`, error),
    );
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

function attach(shell: Caller, documentId: string, appId: string): void {
  if (!shell.isAlive()) return;
  const goneListeners = new Set<() => void>();
  const isAlive = () => documents.has(documentId);
  const stopWatching = shell.onGone(end);
  documents.set(documentId, {
    kind: 'app',
    appId,
    frameId: `framed-${documentId}`,
    isAlive,
    end,
    send(channel, payload) {
      const push: AppFramePushes['app-frame:push'] = { documentId, channel, payload };
      return isAlive() && shell.send('app-frame:push', push);
    },
    onGone(listener) {
      const entry = () => listener();
      goneListeners.add(entry);
      return () => void goneListeners.delete(entry);
    },
  });

  function end(): void {
    stopWatching();
    if (documents.delete(documentId)) for (const listener of [...goneListeners]) listener();
  }
}

async function deliverContext(document: FramedDocument, { locale, theme }: AppFrameAppearance) {
  const { appId } = document;
  const storage = await readAppStorage(appId).catch(() => ({}));
  const manifests = buildRuntimeContextManifest(appId, findManifest(appId) ?? { id: appId });
  document.send('kivo:init', { ...manifests, locale, theme, filesDir: appFilesDir(appId) });
  document.send('kivo:storage-init', storage);
}
