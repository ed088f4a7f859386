import type { PackagePeek } from '../../../contracts/ipc/package-transfer.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { normalizeV2IdToV1AppId } from '../../../contracts/package/app-id.ts';
import { isV2ZipHeader } from '../../../contracts/package/zip/rules.ts';
import { notifyAndRefresh } from '../../bridge/install-notice.ts';
import { requestInstall } from '../../bridge/request-install.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { KivoAppPackage } from '../../store/apps/app-entry.ts';
import { APP_CONTENT_UPDATED_EVENT, dispatchAppEvent } from '../../store/apps/app-events.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { t } from '../../store/translate.ts';
import { placeShown } from '../../store/ui/navigation-slice.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { isUserWriting } from '../../store/ui/user-writing.ts';
import { showInstallDialog } from './install-dialogs.ts';
import { recordApprovals, reviewPackage } from './review-package.ts';

/** A result without `error` that is not `ok` means that the user declined. */
type ImportResult = { ok: true; appId: string } | { ok: false; error?: string };

/** Shows its own dialogs, including the one for a failure. Never throws. */
export async function importKivoFile(file: File): Promise<ImportResult> {
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const appId = await importPackage(bytes);
    return appId ? { ok: true, appId } : { ok: false };
  } catch (error) {
    const title = t('install.importFailed', { name: file.name });
    const text = t('install.importFailedText', { reason: messageOf(error) });
    void showInstallDialog('notice', { title, text });
    return { ok: false, error: messageOf(error) };
  }
}

async function importPackage(bytes: Uint8Array): Promise<string | undefined> {
  const { locale } = useUIStore.getState();
  const peek = await desktopAPI()?.kivoImportV2PeekCapabilities?.(bytes, locale);
  if (!peek?.ok) {
    const isArchive = (await desktopAPI()?.kivoImportSniff?.(bytes))?.kind === 'v2';
    if (peek && !isArchive) throw new Error(t('install.notAPackage'));
    throw new Error(peek?.error ?? t('install.needsDesktop'));
  }
  // Each call that takes the whole package costs seconds with a large one.
  const isArchive = isV2ZipHeader(bytes);
  // Before the question: right after the answer, the user may already be on the way elsewhere.
  const place = placeShown(useUIStore.getState());
  if (!(await reviewPackage(peek))) return undefined;
  const askedAt = Date.now();
  const isWaiting = async () =>
    !(await isUserWriting(askedAt)) && placeShown(useUIStore.getState()) === place;

  const { id = '' } = peek.manifest;
  const pendingId = isArchive ? normalizeV2IdToV1AppId(id) : id;
  const previous = useAppStore.getState().getApp(pendingId)?.package;
  const installing = isArchive
    ? desktopAPI()?.kivoImportV2Install?.(bytes)
    : requestInstall(JSON.parse(new TextDecoder().decode(bytes)));
  const result = await whilePending(pendingId, peek, installing);
  if (result?.ok === false && result.code === 'E_CONFLICT_USER_CANCEL') return undefined;
  if (!result && !isArchive) throw new Error(t('install.legacyRefused'));
  if (!result?.ok) throw new Error(result?.error ?? t('install.needsDesktop'));

  await recordApprovals(result.appId, peek).catch(console.warn);
  // A package of another lineage is installed beside the existing app, under a new id.
  const replaced = result.appId === pendingId ? previous : undefined;
  await showInstalledApp(result, peek, isWaiting, replaced);
  return result.appId;
}

/** Shows a progress row in the sidebar while the install runs. */
async function whilePending<T>(appId: string, peek: PackagePeek, install: T): Promise<Awaited<T>> {
  const { setPendingApp, removePendingApp } = useAppStore.getState();
  setPendingApp({
    app_id: appId,
    app_name: peek.manifest.name ?? appId,
    color: '#888888',
    kind: 'installing',
    status: 'configuring',
    created_at: Date.now(),
  });
  try {
    return await install;
  } finally {
    removePendingApp(appId);
  }
}

/** Opens the app for a user who still waits for it. */
async function showInstalledApp(
  { appId, isWaiting: isApart }: { appId: string; isWaiting: boolean },
  peek: PackagePeek,
  isWaiting: () => Promise<boolean>,
  previous?: KivoAppPackage,
) {
  const op = previous ? 'update' : 'create';
  await useAppStore.getState().refreshAppFromDisk(appId);
  if (previous) dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op });
  if (await isWaiting()) useUIStore.getState().selectKivo(appId);
  const newPkg = useAppStore.getState().getApp(appId)?.package;
  notifyAndRefresh(appId, op, peek.manifest.name ?? appId, {
    ...(isApart
      ? { isWaiting: true, newPkg: { manifest: { version: peek.manifest.version } } }
      : { previousHtml: previous?.html, newPkg }),
    // While an editor is open, the notice would go to that app's own chat, which no pane shows.
    agentId: MAIN_CHAT_BUCKET,
    isImport: true,
  });
}
