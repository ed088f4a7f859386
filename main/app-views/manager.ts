// The one owner of all app views: at most one per app, bound to the shell window.
import type {
  Bridge,
  DesktopWindow,
  Download,
  Session,
} from '@kivostrell/desktop-runtime/interface';
import type { AppSurfaceLocation, AppThemeData } from '../../contracts/ipc/app-view.ts';
import { accentOf } from '../../contracts/manifest/accent.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { forgetLoadedPage } from '../app-content/loaded-pages.ts';
import type { AppManifest } from '../app-content/served-folder.ts';
import { getDesktop } from '../core/desktop.ts';
import { assignPageToApp } from '../ipc/callers.ts';
import { AppContexts } from './app-contexts.ts';
import { notifyCompanions } from './companion.ts';
import { getAppViewManager, setAppViewManager } from './current-manager.ts';
import { chooseDownloadPath } from './downloads.ts';
import { findFramedPage, listFramedPages } from './framed-pages.ts';
import { type GuardedPage, wrapWebContents } from './guarded-page.ts';
import { watchForEmptyPage } from './health/empty-page.ts';
import { PaintChecks } from './health/paint-checks.ts';
import { Recovery } from './health/recovery.ts';
import { watchForLoss } from './health/view-loss.ts';
import { logDiagnostic } from './journal.ts';
import { Hibernation } from './lifecycle/hibernation.ts';
import { keepThumbnail } from './lifecycle/keep-thumbnail.ts';
import { AppLoader, type LoadRequest } from './loading/loader.ts';
import { noteMediaGrant, watchMediaUse } from './media-use.ts';
import { deliverContextOnLoad } from './page/page-context.ts';
import { captureConsole, guardNavigation, offerEditMenu } from './page/page-events.ts';
import { buildApplyThemeScript } from './page/page-scripts.ts';
import { noteLoads } from './page/readiness.ts';
import { isPermitted } from './permissions.ts';
import { appViewPorts } from './ports.ts';
import { Surfaces } from './surfaces.ts';
import type { AppViewEntry } from './view-entry.ts';

/** Shown until the app has painted. */
const viewBackground = { dark: '#0b0d10', light: '#ffffff' };

/** Binds a manager to the window. The views of an earlier window are destroyed. */
export function initAppViewManager(window: DesktopWindow): KivoAppViewManager {
  const previous = getAppViewManager();
  if (previous?.parentWindow === window) return previous;
  try {
    previous?.destroyAll();
  } catch (error) {
    console.warn('[KivoAppView] previous manager cleanup failed during rebind:', messageOf(error));
  }
  const manager = new KivoAppViewManager(window);
  setAppViewManager(manager);
  return manager;
}

export class KivoAppViewManager {
  readonly parentWindow: DesktopWindow;
  readonly parentWcSafe: GuardedPage;
  readonly surfaces: Surfaces;
  readonly contexts = new AppContexts();
  readonly loader = new AppLoader(this);
  readonly recovery = new Recovery(this);
  readonly paint = new PaintChecks(this);
  readonly hibernation = new Hibernation(this);
  readonly logDiagnostic = logDiagnostic;
  readonly #views = new Map<string, AppViewEntry>();

  constructor(window: DesktopWindow) {
    this.parentWindow = window;
    this.parentWcSafe = wrapWebContents(window.page, {
      label: 'shell',
      onDropSend: (channel) => logDiagnostic('shell_send_dropped_destroyed', { channel }),
      onDropEval: () => logDiagnostic('shell_eval_dropped_destroyed'),
    });
    this.surfaces = new Surfaces(window, this.#views);
    // A shell that reloads has lost its overlays and would otherwise stay on top.
    this.parentWcSafe.on('navigated', ({ isSamePage }) => {
      if (!isSamePage) this.surfaces.setOverlays(false, []);
    });
    window.once('closed', () => this.destroyAll());
    getDesktop().defaultSession.handlePermissions((request) => {
      const isAllowed = isPermitted(request, this.findByWebContentsId(request.page.id));
      if (isAllowed && request.permission === 'media') noteMediaGrant(request.page);
      return isAllowed;
    });
  }

  getViewEntry(appId: string): AppViewEntry | undefined {
    return this.#views.get(appId);
  }

  listViews(): AppViewEntry[] {
    return [...this.#views.values()];
  }

  findByWebContentsId(pageId: number): AppViewEntry | undefined {
    return this.listViews().find(({ page }) => page.id === pageId);
  }

  getAppIdByWebContentsId(pageId: number): string | null {
    return this.findByWebContentsId(pageId)?.appId ?? null;
  }

  /** False once the view was destroyed or replaced. Check it after every wait. */
  isCurrent(entry: AppViewEntry): boolean {
    return this.#views.get(entry.appId) === entry;
  }

  /** A busy view is loading or has work running, and must not be hibernated. */
  isBusy(appId: string): boolean {
    return this.loader.isLoading(appId) || this.hasWorkRunning(appId);
  }

  hasWorkRunning(appId: string): boolean {
    const companions = this.#views.get(appId)?.companions ?? [];
    return companions.some((companion) => companion.isBusy?.());
  }

  /** The manifest of the app's last load. */
  getManifest(appId: string): AppManifest | undefined {
    return this.contexts.get(appId).manifest;
  }

  /** Resolves when the app's page, or the error page in its place, has loaded. */
  loadApp(request: LoadRequest): Promise<void> {
    return this.loader.load(request);
  }

  /** For background work: waits for a running load, and loads from disk if there is no view. */
  ensureAppLoaded(appId: string): Promise<AppViewEntry> {
    return this.loader.ensureLoaded(appId);
  }

  /** Loads the entry page as it is on disk now. False when the app has no view. */
  reloadAppToEntry(appId: string): Promise<boolean> {
    return this.loader.reload(appId, 'afresh');
  }

  /** The same, and what the user has typed comes back: for whatever the program does by itself. */
  reloadWithState(appId: string): Promise<boolean> {
    return this.loader.reload(appId, 'with-state');
  }

  invalidateAppLoadCache(appId: string): void {
    forgetLoadedPage(appId);
  }

  /** Also ends the app's loads and recovery, so that neither brings the view back. */
  destroyView(appId: string, location: AppSurfaceLocation = { kind: 'destroyed' }): void {
    this.loader.cancel(appId);
    this.recovery.cancel(appId);
    this.discardView(appId, location);
    if (location.kind === 'hibernated') return;
    for (const end of appViewPorts.afterClose) {
      Promise.try(end, appId).catch((error) =>
        console.warn(`[KivoAppView] the work of ${appId} did not end:`, error),
      );
    }
  }

  destroyAll(): void {
    for (const { appId } of this.surfaces.listSurfaceStates()) this.destroyView(appId);
  }

  sendTheme(appId: string, theme: AppThemeData): void {
    this.contexts.update(appId, { theme });
    const wcSafe = this.#views.get(appId)?.wcSafe;
    wcSafe?.send('kivo:theme', theme);
    const accent = accentOf(this.getManifest(appId));
    wcSafe?.run(buildApplyThemeScript(appId, theme, accent)).catch(() => {});
  }

  broadcastTheme(theme: AppThemeData): void {
    this.contexts.updateAll({ theme });
    for (const appId of this.#views.keys()) this.sendTheme(appId, theme);
  }

  /** False when no page received it. */
  sendEvent(appId: string, event: string, data?: unknown): boolean {
    // The page's next load must not bring the old language back.
    if (isLocaleChange(event, data)) this.contexts.update(appId, { locale: data });
    const page = findFramedPage(appId) ?? this.#views.get(appId)?.wcSafe;
    return page?.send('kivo:event', { event, data }) ?? false;
  }

  broadcastEvent(event: string, data?: unknown): void {
    if (isLocaleChange(event, data)) this.contexts.updateAll({ locale: data });
    const framed = listFramedPages().map(({ appId }) => appId);
    for (const appId of new Set([...this.#views.keys(), ...framed])) {
      this.sendEvent(appId, event, data);
    }
  }

  setShellZoomLevel(level: number): void {
    for (const { page } of this.#views.values()) page.setZoomFactor(1.2 ** level).catch(() => {});
  }

  /** Rebuilds every view, so that each gets a new compositor surface. */
  handleGpuProcessLoss(reason: string): void {
    this.recovery.recoverAll(reason);
  }

  /** A healthy view only repaints; a dead one reports its loss and is recovered. */
  probeAllLiveWcv(): void {
    for (const { page } of this.#views.values()) page.repaint();
  }

  /** Where to save a download; undefined unless an app's view started it. */
  acceptDownload(download: Download): string | undefined {
    const entry = download.page && this.findByWebContentsId(download.page.id);
    return entry ? chooseDownloadPath(download, entry.appId) : undefined;
  }

  /** For the loader. The new view is attached to no window. */
  createView(
    appId: string,
    session: Session,
    bridges: readonly Bridge[],
    dataId = appId,
  ): AppViewEntry {
    const mode = this.contexts.get(appId).theme?.mode === 'light' ? 'light' : 'dark';
    const background = viewBackground[mode];
    const options = { session, bridges, background, removesServiceWorkers: true };
    const view = getDesktop().createView(options);
    const { page } = view;
    const wcSafe = wrapWebContents(page, { label: appId });
    const entry: AppViewEntry = {
      appId,
      dataId,
      view,
      page,
      wcSafe,
      companions: [],
      capabilities: [],
    };
    view.setBounds(this.surfaces.boundsOf(appId));
    const { zoomFactor } = this.parentWindow.page;
    if (zoomFactor !== 1) page.setZoomFactor(zoomFactor).catch(() => {});
    this.#views.set(appId, entry);
    this.surfaces.record(appId, { kind: 'headless', reason: 'preload' });
    // The new page has no content yet, so the shell must not adopt it as the old revision.
    this.surfaces.recordPage(appId, { appRevision: null });

    guardNavigation(entry);
    offerEditMenu(entry);
    captureConsole(entry);
    deliverContextOnLoad(this, entry);
    entry.companions.push(
      { dispose: assignPageToApp(page.id, dataId) },
      noteLoads(entry),
      watchForLoss(this, entry),
      watchForEmptyPage(this, entry),
      watchMediaUse(entry),
      this.paint.monitor(entry),
      this.hibernation.startLifecycleMonitor(),
    );
    // It takes no part in the app's background work, and must not lose its state.
    if (isTrialCopyId(appId)) {
      entry.companions.push({ isBusy: () => true });
      return entry;
    }
    entry.companions.push(keepThumbnail(this, entry));
    if (dataId !== appId) {
      // A preview takes no part in the app's background work, and leaves nothing behind.
      entry.companions.push({ dispose: () => void session.clearData().catch(() => {}) });
      return entry;
    }
    for (const create of appViewPorts.companions) {
      try {
        entry.companions.push(create(entry) ?? {});
      } catch (error) {
        console.warn(`[KivoAppView] a companion of ${appId} did not start:`, error);
      }
    }
    return entry;
  }

  /** Without a location, for the loader and the recovery, which go on to build a new view. */
  discardView(appId: string, location?: AppSurfaceLocation): void {
    const entry = this.#views.get(appId);
    if (!entry) return;
    this.surfaces.release(appId, location === undefined);
    this.#views.delete(appId);
    notifyCompanions(entry, (companion) => companion.dispose?.());
    entry.view.destroy();
    this.surfaces.record(appId, location ?? { kind: 'destroyed' });
  }
}

const isLocaleChange = (event: string, data: unknown): data is string =>
  event === 'system.localeChanged' && typeof data === 'string';
