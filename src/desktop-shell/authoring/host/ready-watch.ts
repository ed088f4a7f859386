// Decides when the app of one run is really there. The page holds back the run's end until then.
import type { AuthoringPageMessage } from '../../../../contracts/authoring/page-messages.ts';
import type { AppInstalledNotice } from '../../../../contracts/ipc/app-files.ts';
import { normalizeInstalledDraftAppId } from '../../../../contracts/package/draft-app-id.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { appViewAPI } from '../../../hooks/app-view-api.ts';
import {
  APP_CONTENT_UPDATED_EVENT,
  dispatchAppEvent,
  onAppEvent,
  SDK_PREVIEW_RENDERED_EVENT,
} from '../../../store/apps/app-events.ts';
import { loadSdkActiveRun, saveSdkActiveRun } from '../../../store/authoring/active-run.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';

const PAINT_TIMEOUT_MS = 8_000;
const CREATE_PROBE_MS = 10_000;
const CREATE_TIMEOUT_MS = 30_000;

interface WatchedRun {
  appId: string;
  runId: string;
  /** An edit is ready when its view has painted, a new app when it has its main copy. */
  isEdit: boolean;
  post(message: AuthoringPageMessage): void;
}

/** Only the editor shows the branch copy, and an app that is not on screen does not paint. */
function isInEditor(appId: string): boolean {
  const { selectedAppId, editingAppId } = useUIStore.getState();
  return selectedAppId === appId && editingAppId === appId;
}

export class ReadyWatch {
  readonly run: WatchedRun;
  /** The id under which the run has installed its app. */
  installedAppId: string | undefined;
  readonly #isResumed: boolean;
  readonly #stopNotices: (() => void) | undefined;
  /** Cancels the timers and listeners of the current wait. */
  #cancelWait = () => {};
  #isReady = false;
  #isDisposed = false;

  constructor(run: WatchedRun) {
    this.run = run;
    const stored = loadSdkActiveRun(run.appId);
    this.#isResumed = stored?.runId === run.runId;
    saveSdkActiveRun(run.appId, { runId: run.runId });
    this.#stopNotices = desktopAPI()?.onCliAppInstalled?.((notice) => this.#takeNotice(notice));
    if (this.#isResumed && stored?.pendingPaintAppId) this.takePreview(stored.pendingPaintAppId);
  }

  /** A preview only proves that the files exist. */
  takePreview(appId: string): void {
    if (this.#isReady) return;
    if (!this.run.isEdit) {
      this.#awaitMainCopy(appId);
    } else if (this.#isResumed && !this.installedAppId) {
      // The install notice may have come while nobody listened, and the view has painted since.
      this.#awaitPaint(appId);
      dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op: 'update' });
    }
  }

  reportReady(appId: string): void {
    if (this.#isDisposed) return;
    this.#cancelWait();
    this.#isReady = true;
    this.#remember(appId);
    this.run.post({ type: 'host_app_ready', runId: this.run.runId, appId });
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#cancelWait();
    this.#stopNotices?.();
  }

  #takeNotice({ appId, op, runId, installMode, activeMode }: AppInstalledNotice): void {
    const own = this.run.appId;
    if (appId !== own && appId !== normalizeInstalledDraftAppId(own)) return;
    if (runId !== this.run.runId) {
      const ids = `got=${runId ?? '-'} expected=${this.run.runId}`;
      console.warn(`[SdkIframeChat] cli-app-${op} runId mismatch: ${ids}, drop`);
    } else if (op === 'create' && installMode === 'main') this.reportReady(appId);
    // A view that shows the main copy follows when the run has ended.
    else if (this.run.isEdit && activeMode === 'main') this.reportReady(appId);
    else if (this.run.isEdit) this.#awaitPaint(appId);
    else void this.#probeMainCopy(appId);
  }

  #awaitPaint(appId: string): void {
    if (!isInEditor(appId)) {
      this.reportReady(appId);
      return;
    }
    this.#cancelWait();
    this.#remember(appId);
    const timer = setTimeout(() => {
      this.#reportTimeout(appId);
      this.#awaitLatePaint(appId);
    }, PAINT_TIMEOUT_MS);
    const stops = [
      onAppEvent(SDK_PREVIEW_RENDERED_EVENT, appId, () => this.reportReady(appId)),
      useUIStore.subscribe(() => isInEditor(appId) || this.reportReady(appId)),
      () => clearTimeout(timer),
    ];
    const cancel = () => {
      for (const stop of stops) stop();
    };
    this.#cancelWait = cancel;
    void this.#readyIfInAppWindow(appId, cancel);
  }

  /** The second window shows the new copy by itself. */
  async #readyIfInAppWindow(appId: string, cancel: () => void): Promise<void> {
    const surface = await appViewAPI.getSurfaceState(appId).catch(() => null);
    if (this.#cancelWait !== cancel) return;
    if (surface?.location.kind === 'app-window-tab') this.reportReady(appId);
  }

  /** The page has told the user by now, and takes that back. The run is over, and so is this watch. */
  #awaitLatePaint(appId: string): void {
    const { post, runId } = this.run;
    const stop = onAppEvent(SDK_PREVIEW_RENDERED_EVENT, appId, () => {
      stop();
      post({ type: 'host_app_ready', runId, appId });
    });
  }

  #awaitMainCopy(appId: string): void {
    this.#cancelWait();
    this.#remember(appId);
    const timers = [
      setTimeout(() => this.#probeMainCopy(appId), this.#isResumed ? 0 : CREATE_PROBE_MS),
      setTimeout(() => this.#reportTimeout(appId), CREATE_TIMEOUT_MS),
    ];
    this.#cancelWait = () => timers.forEach(clearTimeout);
  }

  async #probeMainCopy(appId: string): Promise<void> {
    const installedId = normalizeInstalledDraftAppId(appId);
    const copies = await desktopAPI()
      ?.appBranch?.getMode?.(installedId)
      .catch(() => null);
    if (copies?.hasMain) this.reportReady(installedId);
  }

  #reportTimeout(appId: string): void {
    this.run.post({ type: 'host_app_ready_timeout', runId: this.run.runId, appId });
  }

  #remember(appId: string): void {
    this.installedAppId = appId;
    // Without a record the page has stopped following the run, which must not be resumed.
    if (loadSdkActiveRun(this.run.appId)?.runId !== this.run.runId) return;
    saveSdkActiveRun(this.run.appId, { runId: this.run.runId, pendingPaintAppId: appId });
  }
}
