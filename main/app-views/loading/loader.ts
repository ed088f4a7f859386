// Brings an app's page into its view. The loads of one app run one after the other, so the last
// caller's content is what the view shows.
import { existsSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { join } from 'node:path';
import type { Bridge, Page, Session } from '@kivostrell/desktop-runtime/interface';
import { setLoadAwareTimeout } from '@kivostrell/node-kit/load-aware-timeout';
import type { AppViewBounds, AppViewLoadOptions } from '../../../contracts/ipc/app-view.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isTrialCopyId } from '../../../contracts/package/trial-copy-id.ts';
import { validateSharedLibs } from '../../../contracts/shared-libs/validate-shared-libs.ts';
import { isNetworkHeld, isNetworkOff } from '../../app-access/allowed-capabilities.ts';
import { appAddress } from '../../app-content/address.ts';
import { serveAppContent } from '../../app-content/app-content.ts';
import {
  COMPONENT_PAGE_MOUNT,
  findComponentPage,
  listComponents,
} from '../../app-content/component-overlays.ts';
import { findOtherEntryPage } from '../../app-content/entry-page.ts';
import { forgetLoadedPage, rememberLoadedPage } from '../../app-content/loaded-pages.ts';
import {
  type AppManifest,
  readServedManifest,
  resolveServedFolder,
} from '../../app-content/served-folder.ts';
import { nameOfApp } from '../../app-home/app-name.ts';
import { resolveDataId } from '../../app-home/incoming-previews.ts';
import { findTrialCopy } from '../../app-home/trial-copies.ts';
import { getDesktop } from '../../core/desktop.ts';
import { findStagingSession } from '../../ephemeral/partitions.ts';
import { ensureCustomLibrary } from '../../host-services/custom-libraries.ts';
import { pushToShell } from '../../ipc/push.ts';
import { appendSandboxRuntimeTrace } from '../../logs/sandbox-trace.ts';
import { createPersistentPartition } from '../../partitions/persistent-partitions.ts';
import type { AppContext } from '../app-contexts.ts';
import { normalizeCapabilities, partitionIdOf } from '../app-manifest.ts';
import { notifyCompanions } from '../companion.ts';
import { readFramedState } from '../framed-pages.ts';
import { paintHeartbeatBridge } from '../health/paint-heartbeat.ts';
import { pageWorkBridge } from '../lifecycle/page-work.ts';
import type { KivoAppViewManager } from '../manager.ts';
import { errorReporterBridge } from '../page/error-reporter.ts';
import { buildTrialGuards } from '../page/trial-guards.ts';
import { appViewPorts } from '../ports.ts';
import { PAGE_TIMEOUT_MS, PROBE_TIMEOUT_MS, withTimeout } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { buildAppLoadErrorPage } from './error-page.ts';
import { installComponents } from './install-components.ts';
import {
  findKeptPage,
  fitState,
  type KeptState,
  readPageSource,
  readStateInPause,
} from './kept-state.ts';

export interface LoadRequest extends AppContext, AppViewLoadOptions {
  appId: string;
  /**
   * The entry page of an app that has none on disk. When empty it must be there; when absent, the page
   * comes from wherever it came last.
   */
  html?: string;
  bounds?: AppViewBounds;
  /** Loads a page that is up to date as well. Afresh, it loses what the user has typed. */
  reload?: 'with-state' | 'afresh';
}

interface ViewPlan {
  appId: string;
  dataId: string;
  session: Session;
  bridges: Bridge[];
  /** What the page is to be loaded from. */
  source: string;
  reusable: AppViewEntry | undefined;
  /** The reusable view shows that source already. */
  isUpToDate: boolean;
}

interface LoadQueue {
  /** Settles, and never rejects, when the last queued load has ended. */
  idle: Promise<void>;
  abort: AbortController;
}

/** A page that is silent for this long would block the next load too, so its view is replaced. */
const PING_TIMEOUT_MS = 1_500;
const MAX_TRACED_MESSAGE_LENGTH = 500;
/** The GPU process may be lost again right after its restart, above all on a busy machine. */
const MAX_ATTEMPTS = 3;

export class AppLoader {
  readonly #manager: KivoAppViewManager;
  readonly #queues = new Map<string, LoadQueue>();
  /**
   * What the user has typed into each app's last page, until the next one has loaded, however many
   * attempts that takes.
   */
  readonly keptStates = new Map<string, KeptState>();

  constructor(manager: KivoAppViewManager) {
    this.#manager = manager;
  }

  isLoading(appId: string): boolean {
    return this.#queues.has(appId);
  }

  /** Resolves when the app has no load left, however they ended. */
  async whenIdle(appId: string): Promise<void> {
    while (this.isLoading(appId)) await this.#queues.get(appId)?.idle;
  }

  /** Fails the app's running and waiting loads, and forgets what the user has typed. */
  cancel(appId: string): void {
    this.keptStates.delete(appId);
    const queue = this.#queues.get(appId);
    if (!queue) return;
    queue.abort.abort(new Error('LOAD_CANCELLED: the view was closed'));
    queue.abort = new AbortController();
  }

  /** A page that has loaded since the app's last change is only shown. */
  async load(request: LoadRequest): Promise<void> {
    const { appId, html = '', bounds, locale, theme } = request;
    const hasExisting = this.#manager.getViewEntry(appId) !== undefined;
    console.log(
      `[KivoAppView] loadApp: appId=${appId} htmlLen=${html.length} bounds=${JSON.stringify(bounds)} hasExisting=${hasExisting}`,
    );
    // Recorded before the wait: a resize or theme change in the meantime is newer and must win.
    if (bounds) this.#manager.surfaces.setBounds(appId, bounds);
    this.#manager.contexts.update(appId, { locale, theme });
    await this.#enqueue(appId, (signal) => this.#run(request, signal));
  }

  ensureLoaded(appId: string): Promise<AppViewEntry> {
    return this.#enqueue(appId, async (signal) => {
      const known = this.#manager.getViewEntry(appId);
      // Only the pages that stand in for the app's own are data URLs. They would lose a wake or call.
      if (known && !known.page.url.startsWith('data:')) return known;
      const manifest = readServedManifest(resolveServedFolder(appId));
      const { entry, error } = await this.#run({ appId, html: '', manifest }, signal);
      if (error) throw error;
      return entry;
    });
  }

  reload(appId: string, reload: LoadRequest['reload']): Promise<boolean> {
    return this.#enqueue(appId, async (signal) => {
      forgetLoadedPage(appId);
      const { surfaces } = this.#manager;
      if (!this.#manager.getViewEntry(appId)) return false;
      const manifest = readServedManifest(resolveServedFolder(appId));
      const appRevision = surfaces.getSurfaceState(appId)?.appRevision;
      const { error } = await this.#run({ appId, manifest, appRevision, reload }, signal);
      if (error) throw error;
      surfaces.nudge(appId);
      return true;
    });
  }

  /** For a page that has left for an address that does not load. The user can return from there. */
  async replaceFailedPage(entry: AppViewEntry, target: string, error: Error): Promise<void> {
    await this.#enqueue(entry.appId, async (signal) => {
      if (!this.#manager.isCurrent(entry)) return;
      entry.source = undefined;
      await this.#showErrorPage(entry.appId, target, error, signal);
    });
  }

  #enqueue<T>(appId: string, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const queue = this.#queues.get(appId) ?? {
      idle: Promise.resolve(),
      abort: new AbortController(),
    };
    const { signal } = queue.abort;
    const result = queue.idle.then(() => {
      signal.throwIfAborted();
      return work(signal);
    });
    const finish = (hasFailed: boolean) => {
      if (queue.idle === idle) this.#queues.delete(appId);
      else if (hasFailed) {
        console.warn(
          `[KivoAppView] ${appId}: previous inflight load failed; retrying latest revision`,
        );
      }
    };
    const idle = result.then(
      () => finish(false),
      () => finish(true),
    );
    queue.idle = idle;
    this.#queues.set(appId, queue);
    return result;
  }

  /** `error` is set when the error page took the place of the app's page. */
  async #run(
    request: LoadRequest,
    signal: AbortSignal,
    attempt = 1,
  ): Promise<{ entry: AppViewEntry; error?: unknown }> {
    const { appId, appRevision, revealDuringLoad } = request;
    const { surfaces } = this.#manager;
    const { manifest, missingLibraries } = await untilCancelled(this.#prepare(request), signal);
    const plan = await this.#planView(request);
    // No wait between a new view and its first load: it would start on a blank page, in a process
    // that is then thrown away.
    const entry = this.#obtainView(plan, signal);
    entry.capabilities = normalizeCapabilities(manifest?.capabilities);
    if (revealDuringLoad) surfaces.selectMainSurface(appId, undefined, { expectedAppId: appId });
    if (plan.isUpToDate) {
      surfaces.recordPage(appId, { appRevision: appRevision?.toString() ?? null });
      return { entry };
    }

    entry.source = undefined;
    if (listComponents(manifest).length > 0) {
      const installation = installComponents(entry, manifest, {
        isNewView: entry !== plan.reusable,
        locale: this.#manager.contexts.get(appId).locale,
      });
      await untilCancelled(installation, signal).catch((error) => {
        signal.throwIfAborted();
        throw reportFatalLoad(appId, 'component-install-failed', error);
      });
    }
    notifyCompanions(entry, (companion) => companion.onLoadStarted?.());
    const kept = plan.dataId === appId ? this.keptStates.get(appId) : undefined;
    if (kept) entry.page.restoreState(fitState(kept, plan.source));
    const target = (kept && findKeptPage(appId, kept)) ?? resolveLoadTarget(appId, manifest);
    try {
      const copy = findTrialCopy(appId);
      if (entry !== plan.reusable) copy?.preparePage?.(entry.page);
      await loadPage(entry.page, target, Boolean(copy));
      if (await copy?.fillLargeStorage?.(entry.page)) await loadPage(entry.page, target, true);
    } catch (error) {
      signal.throwIfAborted();
      // A crash fails the load a moment before it is reported; the recovery then takes the view.
      if (/has crashed/.test(messageOf(error))) await whenDestroyed(entry);
      if (!this.#manager.isCurrent(entry)) {
        // After the loss of the GPU process all views are replaced, and the recovery leaves this one
        // to the running load.
        const isGone = /the page is gone/.test(messageOf(error));
        if (isGone && revealDuringLoad && attempt < MAX_ATTEMPTS)
          return this.#run(request, signal, attempt + 1);
        throw error;
      }
      return { entry: await this.#showErrorPage(appId, target, error, signal), error };
    }
    await entry.contextDelivered;
    signal.throwIfAborted();
    entry.source = plan.source;
    this.keptStates.delete(appId);
    surfaces.recordPage(appId, {
      appRevision: appRevision?.toString() ?? null,
      missingLibraries,
    });
    notifyCompanions(entry, (companion) => companion.onLoadEnded?.());
    return { entry };
  }

  /** Everything that the page needs before its view is touched. Returns the manifest in force. */
  async #prepare({ appId, html, manifest: given }: LoadRequest) {
    const folder = resolveServedFolder(appId);
    // The shell may hold the page and the manifest of the app's other copy, so those on disk count. Only
    // the name is its own, since the user can change it.
    const isInstalled = existsSync(join(folder, 'index.html'));
    if (given) {
      const stored = (isInstalled && readServedManifest(folder)) || given;
      const { name: _, localized_name: __, ...own } = stored;
      const manifest = { ...given, ...own, capabilities: own.capabilities };
      this.#manager.contexts.update(appId, { manifest });
    }
    const manifest = this.#manager.getManifest(appId);
    if (html && !isInstalled) rememberLoadedPage(appId, html);
    else if (html !== undefined) {
      forgetLoadedPage(appId);
      if (manifest?.schema_version === 2) await requireEntryFile(appId, folder);
    }
    // Their addresses name a public package, and so carry nothing out of an app whose network is held.
    const areLibrariesOff = isNetworkOff(appId) && !isNetworkHeld(appId);
    const libraries = areLibrariesOff ? [] : validateSharedLibs(manifest?.shared_libs).custom;
    const areUsable = await Promise.all(libraries.map(ensureCustomLibrary));
    const missingLibraries = libraries
      .filter((_, index) => !areUsable[index])
      .map(({ id, version }) => `${id}@${version}`);
    return { manifest, missingLibraries };
  }

  /** The existing view is reusable if it is in the right session and still answers. */
  async #planView({ appId, reload }: LoadRequest): Promise<ViewPlan> {
    // Before the page asks for its first file, so that a change during the load counts as a later one.
    const source = await readPageSource(appId);
    const dataId = resolveDataId(appId);
    const session = dataId === appId ? this.sessionOf(appId) : openPreviewSession(dataId);
    const builders = [...appViewPorts.bridges, ...(isTrialCopyId(appId) ? [buildTrialGuards] : [])];
    const bridges = await Promise.all(builders.map((build) => build()));
    const plan = { appId, dataId, session, bridges, source };

    const entry = this.#manager.getViewEntry(appId);
    const isInSession = entry?.page.session === session;
    if (isInSession && !reload && entry.source === source) {
      return { ...plan, reusable: entry, isUpToDate: true };
    }
    const readState = () => (entry ? readStateInPause(entry) : readFramedState(appId));
    const state = reload !== 'afresh' && (await readState());
    if (state) this.keptStates.set(appId, state);
    if (reload === 'afresh') this.keptStates.delete(appId);
    // A test holds on to the page of its copy, and itself ends what keeps it from answering. A page that has
    // just told its state is only slow, and a new view would not have the keyboard.
    const isReusable =
      isInSession && (isTrialCopyId(appId) || Boolean(state) || (await isResponding(entry)));
    return { ...plan, reusable: isReusable ? entry : undefined, isUpToDate: false };
  }

  /** The session that holds the app's web storage. */
  sessionOf(appId: string): Session {
    if (isTrialCopyId(appId)) {
      const copy = findTrialCopy(appId);
      if (!copy) throw new Error(`LOAD_CANCELLED: ${appId} has been closed`);
      return copy.session;
    }
    const staging = findStagingSession(appId);
    if (staging) return staging;
    const partitionId = partitionIdOf(this.#manager.getManifest(appId));
    return partitionId
      ? createPersistentPartition(partitionId).session
      : getDesktop().defaultSession;
  }

  /** The reusable view, or a new one in the old one's place. */
  #obtainView(plan: ViewPlan, signal: AbortSignal): AppViewEntry {
    const { appId, dataId, session, bridges, reusable } = plan;
    const manager = this.#manager;
    signal.throwIfAborted();
    if (manager.parentWindow.isDestroyed) throw new Error('LOAD_CANCELLED: the window was closed');
    if (reusable && manager.isCurrent(reusable)) return reusable;

    const kind = manager.surfaces.locationOf(appId)?.kind;
    manager.discardView(appId);
    const allBridges = [pageWorkBridge, paintHeartbeatBridge, errorReporterBridge, ...bridges];
    const entry = manager.createView(appId, session, allBridges, dataId);
    entry.page.nameDialogs(() => nameOfApp(appId, manager.contexts.get(appId).locale));
    if (kind === 'main-slot') manager.surfaces.showView(appId);
    if (kind === 'suspended' || kind === 'app-window-tab') manager.surfaces.suspend(appId);
    return entry;
  }

  async #showErrorPage(appId: string, target: string, error: unknown, signal: AbortSignal) {
    const message = messageOf(error);
    console.error(`[KivoAppView] Failed to load ${appId} (target=${target}):`, message);
    appendSandboxRuntimeTrace(appId, 'runtime_visual', 'load-url-failed', 'error', {
      target,
      message: message.slice(0, MAX_TRACED_MESSAGE_LENGTH),
    });
    try {
      const entry = this.#obtainView(await this.#planView({ appId }), signal);
      const { locale } = this.#manager.contexts.get(appId);
      const html = buildAppLoadErrorPage({ appId, target, message, locale });
      await withTimeout(entry.page.loadHtml(html), PAGE_TIMEOUT_MS, 'loadURL');
      notifyCompanions(entry, (companion) => companion.onLoadEnded?.());
      return entry;
    } catch (failure) {
      console.warn(
        `[KivoAppView] Failed to render load error page for ${appId}: ${messageOf(failure)}`,
      );
      throw failure;
    }
  }
}

/**
 * Fails if the document takes too long. Its pictures may: the user already works in the page, and
 * would lose what they have written.
 */
async function loadPage(page: Page, target: string, isUnderTest: boolean): Promise<void> {
  let stage = 'previous' as 'previous' | 'parsing' | 'ready';
  const stopListening = [
    page.on('navigated', ({ url, isSamePage }) => {
      if (!isSamePage && url !== 'about:blank') stage = 'parsing';
    }),
    page.on('dom-ready', () => {
      if (stage === 'parsing') stage = 'ready';
    }),
  ];
  try {
    await untilLate(page.load(target), isUnderTest);
  } catch (error) {
    const isOnlySlow = stage === 'ready' && page.isLoading;
    if (!isOnlySlow) throw error;
  } finally {
    for (const stop of stopListening) stop();
  }
}

/** Nobody waits for a copy under test, and a busy computer is no bug of its app. */
function untilLate(load: Promise<void>, isUnderTest: boolean): Promise<void> {
  if (!isUnderTest) return withTimeout(load, PAGE_TIMEOUT_MS, 'loadURL');
  const late = Promise.withResolvers<never>();
  const onTimeout = () => late.reject(new Error('loadURL timed out'));
  return Promise.race([load, late.promise]).finally(
    setLoadAwareTimeout(onTimeout, PAGE_TIMEOUT_MS),
  );
}

/** In memory, so that a preview cannot reach the web storage of the app that it stands in for. */
function openPreviewSession(dataId: string): Session {
  const session = getDesktop().session(dataId);
  serveAppContent(session);
  return session;
}

function resolveLoadTarget(appId: string, manifest: AppManifest | undefined): string {
  const page = partitionIdOf(manifest) ? undefined : findComponentPage(manifest);
  if (page) return appAddress(appId, [COMPONENT_PAGE_MOUNT, ...page.path].join('/'));
  const entry = findOtherEntryPage(resolveServedFolder(appId));
  return appAddress(appId, entry?.split('/').map(encodeURIComponent).join('/'));
}

/** A download goes on, but must not hold up the next load of an app that was closed and reopened. */
function untilCancelled<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const { promise, reject } = Promise.withResolvers<never>();
  signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  return Promise.race([work, promise]);
}

function isResponding({ page }: AppViewEntry): Promise<boolean> {
  return withTimeout(page.run('0'), PING_TIMEOUT_MS, 'ping').then(
    () => true,
    () => false,
  );
}

async function whenDestroyed({ page }: AppViewEntry): Promise<void> {
  if (page.isDestroyed) return;
  const destroyed = new Promise((resolve) => page.once('destroyed', resolve));
  await withTimeout(destroyed, PROBE_TIMEOUT_MS, 'crash report').catch(() => {});
}

async function requireEntryFile(appId: string, folder: string): Promise<void> {
  const path = join(folder, 'index.html');
  await access(path).catch((error) => {
    const message = `[KivoAppView] V2 app ${appId}: cannot read ${path} — ${messageOf(error)}`;
    throw reportFatalLoad(appId, 'v2-index-html-missing', new Error(message));
  });
}

/** The shell and the automatic repair treat these failures as crashes. */
function reportFatalLoad(appId: string, reason: string, error: unknown): unknown {
  console.error(`[KivoAppView] ${reason} for ${appId}: ${messageOf(error)}`);
  pushToShell('kivo:app-crashed', { appId, reason, exitCode: -1 });
  return error;
}
