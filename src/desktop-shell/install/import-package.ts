// Imports a `.kivo` file that the user picked: review, install, then show the app.
import { declaredCapabilities } from '../../../contracts/capabilities/legacy-permissions.ts';
import type { PackagePeek } from '../../../contracts/ipc/package-transfer.ts';
import { resolveLocalizedString } from '../../../contracts/locales.ts';
import { withCleanNames } from '../../../contracts/manifest/clean-names.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { normalizeV2IdToV1AppId } from '../../../contracts/package/app-id.ts';
import { isRecord, isText } from '../../../contracts/records.ts';
import { notifyAndRefresh } from '../../bridge/install-notice.ts';
import { requestInstall } from '../../bridge/request-install.ts';
import { desktopAPI } from '../../desktop-api.ts';
import {
  appNameOf,
  dnaIdOf,
  type KivoAppEntry,
  type KivoAppPackage,
  toEngineLocale,
} from '../../store/apps/app-entry.ts';
import { APP_CONTENT_UPDATED_EVENT, dispatchAppEvent } from '../../store/apps/app-events.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { showInstallDialog } from './install-dialogs.ts';
import { idBeside, resolveLegacyId } from './legacy-identity.ts';
import { recordApprovals, reviewPackage } from './review-package.ts';

/** A result without `error` that is not `ok` means that the user declined. */
type ImportResult = { ok: true; appId: string } | { ok: false; error?: string };

/** Shows its own dialogs, including the one for a failure. Never throws. */
export async function importKivoFile(file: File): Promise<ImportResult> {
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const sniffed = await desktopAPI()?.kivoImportSniff?.(bytes);
    const appId = await (sniffed?.kind === 'v2' ? importArchive(bytes) : importLegacyBundle(bytes));
    return appId ? { ok: true, appId } : { ok: false };
  } catch (error) {
    const title = t('install.importFailed', { name: file.name });
    const text = t('install.importFailedText', { reason: messageOf(error) });
    void showInstallDialog('notice', { title, text });
    return { ok: false, error: messageOf(error) };
  }
}

async function importArchive(bytes: Uint8Array): Promise<string | undefined> {
  const { locale } = useUIStore.getState();
  const peek = await desktopAPI()?.kivoImportV2PeekCapabilities?.(bytes, locale);
  if (!peek?.ok) throw new Error(peek?.error ?? t('install.needsDesktop'));
  if (!(await reviewPackage(peek))) return undefined;
  const { selectedKivoId: shownId } = useUIStore.getState();

  const pendingId = normalizeV2IdToV1AppId(peek.manifest.id ?? '');
  const previous = useAppStore.getState().getApp(pendingId)?.package;
  const result = await whilePending(pendingId, peek, desktopAPI()?.kivoImportV2Install?.(bytes));
  if (result?.ok === false && result.code === 'E_CONFLICT_USER_CANCEL') return undefined;
  if (!result?.ok) throw new Error(result?.error ?? t('install.needsDesktop'));

  await recordApprovals(result.appId, peek).catch(console.warn);
  // A package of another lineage is installed beside the existing app, under a new id.
  const replaced = result.appId === pendingId ? previous : undefined;
  await showInstalledApp(result.appId, peek, shownId, replaced);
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

/** Leaves the user alone who has turned to something else since `shownId` was on the screen. */
async function showInstalledApp(
  appId: string,
  peek: PackagePeek,
  shownId: string | null,
  previous?: KivoAppPackage,
) {
  const op = previous ? 'update' : 'create';
  await useAppStore.getState().refreshAppFromDisk(appId);
  if (previous) announceUpdate(appId);
  const { selectedKivoId, selectKivo } = useUIStore.getState();
  if (selectedKivoId === shownId) selectKivo(appId);
  notifyAndRefresh(appId, op, peek.manifest.name ?? appId, {
    previousHtml: previous?.html,
    newPkg: useAppStore.getState().getApp(appId)?.package,
    // While an editor is open, the notice would go to that app's own chat, which no pane shows.
    agentId: MAIN_CHAT_BUCKET,
    isImport: true,
  });
}

/** These packages go into the branch copy, and the user may be viewing the main one. */
async function switchToBranch(appId: string): Promise<void> {
  await desktopAPI()?.appBranch?.switchMode?.(appId, 'branch');
}

function announceUpdate(appId: string): void {
  dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op: 'update' });
}

/** The single-file JSON package of older versions. */
async function importLegacyBundle(bytes: Uint8Array): Promise<string | undefined> {
  let content: unknown;
  try {
    content = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    // Reported below, like any other content that is not a package.
  }
  if (!isLegacyBundle(content)) throw new Error(t('install.notAPackage'));
  const { getApp } = useAppStore.getState();
  const { id: wantedId, sharesIdWith } = resolveLegacyId({ package: content }, getApp);
  const manifest = withCleanNames(content.manifest);
  const lineage = dnaIdOf({ package: content });
  const inheritsData = await desktopAPI()?.kivoImportInheritsData?.({
    appId: wantedId,
    manifest,
    lineage,
  });
  const id = inheritsData ? idBeside({ package: content }, wantedId) : wantedId;
  const bundle = { ...content, manifest: { ...manifest, id } };
  const peek = {
    ...(await peekLegacyBundle(bundle, bytes.length)),
    ...(sharesIdWith && { sharesId: { name: nameOf(sharesIdWith), isUnclear: false } }),
  };
  if (!(await reviewPackage(peek))) return undefined;
  if (!(await requestInstall(bundle))) {
    throw new Error(t('install.legacyRefused'));
  }
  await switchToBranch(id);
  if (peek.replaces) announceUpdate(id);
  await recordApprovals(id, peek).catch(console.warn);
  return id;
}

async function peekLegacyBundle(
  { manifest }: KivoAppPackage,
  totalBytes: number,
): Promise<PackagePeek> {
  const { resolveCapability } = await import('../../../contracts/capabilities/registry.ts');
  const { locale } = useUIStore.getState();
  const { id, version, description } = manifest;
  const declared = declaredCapabilities(manifest) ?? [];
  const capabilities = declared.map((name) => resolveCapability(name, locale));
  const name = resolveLocalizedString(manifest.name, toEngineLocale(locale)) || id;
  return {
    ok: true,
    manifest: { id, name, version: isText(version) ? version : '', capabilities: declared },
    capabilities,
    requiresConsent: capabilities.some(({ preventBatchGrant }) => preventBatchGrant),
    description: resolveLocalizedString(description, toEngineLocale(locale)),
    contents: { fileCount: 1, totalBytes },
    mcp: {},
    ...describeReplaced(useAppStore.getState().getApp(id)),
  };
}

function describeReplaced(app: KivoAppEntry | undefined): Pick<PackagePeek, 'replaces'> {
  const version = app?.package.manifest.version;
  return app ? { replaces: { name: nameOf(app), version: isText(version) ? version : '' } } : {};
}

const nameOf = (app: KivoAppEntry) => appNameOf(app, useUIStore.getState().locale);

function isLegacyBundle(value: unknown): value is KivoAppPackage {
  return isRecord(value) && isRecord(value.manifest) && isText(value.manifest.id);
}
