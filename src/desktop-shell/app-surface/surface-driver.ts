// Loads, places and reveals the native view of one app. Every step waits for the main process, and
// the user may have moved on meanwhile, so each step checks again that it is still wanted.
import { createStore } from 'zustand';
import type {
  AppAutoRecoverNotice,
  AppCrashNotice,
  AppSurfaceState,
  AppViewBounds,
} from '../../../contracts/ipc/app-view.ts';
import type { AppMode } from '../../../contracts/ipc/branch.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { appViewAPI } from '../../hooks/app-view-api.ts';
import {
  APP_BRANCH_SWITCHED_EVENT,
  APP_BRANCH_SWITCHING_EVENT,
  APP_CONTENT_UPDATED_EVENT,
  type AppEvents,
  dispatchAppEvent,
  onAppEvent,
  SDK_PREVIEW_RENDERED_EVENT,
} from '../../store/apps/app-events.ts';
import { currentAppearance, sendAppearance } from './app-appearance.ts';
import { canAdopt, isPaintReady, needsReload, type SurfaceContent } from './surface-rules.ts';

const PAINT_WAIT_MS = 4500;
const SURFACE_PAINT_RETRY_MS = 520;
const SURFACE_PAINT_MAX_RETRIES = 3;
const SNAPSHOT = { maxWidth: 1280, maxHeight: 900, quality: 68 };

type LoadPhase = 'load' | 'reload' | 'content-updated' | 'auto-recover';
type SurfacePhase = LoadPhase | `switch-${AppMode | 'mode'}`;

const FAILURE_LABELS: Record<LoadPhase, string> = {
  load: 'Load/show',
  reload: 'Reload',
  'content-updated': 'Content update reload',
  'auto-recover': 'Auto-recover',
};

export interface SurfaceStatus {
  /** What the slot shows besides the view. */
  card:
    | { kind: 'none' }
    | { kind: 'loading' | 'waiting'; phase: SurfacePhase }
    | { kind: 'error'; phase: SurfacePhase; reason?: string }
    | { kind: 'crashed'; reason: string };
  /** The last frame, as a data URL, shown under the card. */
  image: string | null;
  isInAppWindow: boolean;
  missingLibraries: readonly string[];
}

interface SurfaceHost {
  /** Undefined while the slot is hidden or has no size. */
  measure(): AppViewBounds | undefined;
  /** The app as the registry holds it now. */
  content(): SurfaceContent;
  refreshFromDisk(): Promise<unknown>;
  /** A page has appeared, which lacks whatever the shell injects. */
  onPageReady(): void;
}

/** One change of what the view shows. A newer one takes over the card, and the older one stops. */
interface Transition {
  readonly phase: SurfacePhase;
}

export class SurfaceDriver {
  readonly status = createStore<SurfaceStatus>(() => ({
    card: { kind: 'none' },
    image: null,
    isInAppWindow: false,
    missingLibraries: [],
  }));
  readonly #appId: string;
  readonly #host: SurfaceHost;
  /** What the view holds or is loading; undefined without a view. */
  #content: SurfaceContent | undefined;
  #transition: Transition | undefined;
  #branchSwitch: Transition | undefined;
  /** Identifies the current period of being shown; undefined while hidden. */
  #showing: object | undefined;

  constructor(appId: string, host: SurfaceHost) {
    this.#appId = appId;
    this.#host = host;
  }

  /** Follows the notices about this app until the returned function is called. */
  connect(): () => void {
    const appId = this.#appId;
    const stops = [
      appViewAPI.onAutoRecover((notice) => notice.appId === appId && this.#recover(notice)),
      appViewAPI.onCrashed((notice) => notice.appId === appId && this.#crash(notice)),
      appViewAPI.onSurfaceStateChanged((state) => state.appId === appId && this.#locate(state)),
      onAppEvent(APP_CONTENT_UPDATED_EVENT, appId, (update) => void this.#followUpdate(update)),
      onAppEvent(APP_BRANCH_SWITCHING_EVENT, appId, ({ mode }) => this.#beginSwitch(mode)),
      onAppEvent(APP_BRANCH_SWITCHED_EVENT, appId, (outcome) => this.#endSwitch(outcome)),
    ];
    return () => {
      for (const stop of stops) stop?.();
      this.#transition = undefined;
    };
  }

  /** Keeps the view in the main slot until the returned function is called. */
  show(): () => void {
    const showing = {};
    this.#showing = showing;
    this.#reveal(() => this.#showing === showing).catch((error) => {
      if (this.#showing === showing) this.#fail('load', error);
    });
    return () => {
      this.#showing = undefined;
    };
  }

  /** The slot has changed its size. */
  place(): void {
    if (this.#showing && this.#host.measure()) this.#select().catch(() => {});
  }

  /** The registry's record of the app has changed. */
  update(): void {
    if (!this.#content) return;
    const next = this.#host.content();
    if (needsReload(this.#content, next)) void this.#load('reload');
    else this.#content = next;
  }

  /** For the button of the error card and of the crash card. */
  retry(): void {
    const { card } = this.status.getState();
    if (card.kind === 'error') this.#startCommit(this.#begin(card.phase));
    else void this.#load('load');
  }

  async #reveal(isShown: () => boolean): Promise<void> {
    if (this.status.getState().card.kind === 'crashed') return;
    if (this.#content) {
      const isSelected = await this.#select();
      // A transition under way reveals the view when it commits.
      if (isSelected || this.#transition || !isShown()) return;
    }
    const state = await appViewAPI.getSurfaceState(this.#appId).catch(() => null);
    if (!isShown()) return;
    const content = this.#host.content();
    if (state) this.#locate(state);
    if (state?.location.kind === 'app-window-tab') {
      this.#content ??= content;
      return;
    }
    if (!this.#content && canAdopt(state, content.revision) && (await this.#select())) {
      return this.#adopt(content);
    }
    if (!this.#host.measure()) await new Promise(requestAnimationFrame);
    if (isShown() && !this.#transition) await this.#load('load');
  }

  #adopt(content: SurfaceContent): void {
    this.#content = content;
    this.#clearCard();
    sendAppearance(this.#appId);
    this.#host.onPageReady();
  }

  async #load(phase: LoadPhase, image: string | null = null): Promise<void> {
    const content = this.#host.content();
    const isReplacingPage = phase === 'reload' || phase === 'content-updated';
    this.#content = content;
    const showing = this.#showing;
    const transition = this.#begin(phase, image);
    try {
      if (isReplacingPage && this.#showing) await this.#takeSnapshot(transition);
      if (this.#transition !== transition) return;
      const { theme, locale } = currentAppearance();
      const { html, manifest, revision } = content;
      await appViewAPI.load(this.#appId, html, this.#host.measure(), manifest, locale, theme, {
        revealDuringLoad: true,
        appRevision: revision,
      });
      if (this.#transition !== transition) return;
      sendAppearance(this.#appId);
      await this.#commit(transition);
      this.#host.onPageReady();
    } catch (error) {
      if (this.#transition !== transition) return;
      if (this.#showing === showing) return this.#fail(phase, error);
      // The user has left, and closing an app ends its loads. When they are back, it loads anew.
      this.#content = undefined;
      this.#clearCard();
      if (this.#showing) await this.#load('load');
    }
  }

  #begin(phase: SurfacePhase, image = this.status.getState().image): Transition {
    this.#transition = { phase };
    this.status.setState({ card: { kind: 'loading', phase }, image });
    return this.#transition;
  }

  #clearCard(): void {
    this.#transition = undefined;
    this.status.setState({ card: { kind: 'none' }, image: null });
  }

  async #takeSnapshot(transition: Transition): Promise<void> {
    try {
      const snapshot = await appViewAPI.screenshot(this.#appId, SNAPSHOT);
      if (!snapshot || this.#transition !== transition) return;
      this.status.setState({ image: `data:image/jpeg;base64,${snapshot.base64}` });
    } catch (error) {
      console.warn(`[WcvAppView] transition thumbnail failed for ${this.#appId}:`, error);
    }
  }

  /** Attaches the view and keeps the card until the page has painted. */
  async #commit(transition: Transition): Promise<void> {
    const { phase } = transition;
    const isCurrent = () => this.#transition === transition;
    for (let attempt = 0; isCurrent(); attempt++) {
      // The main process refuses the select when the slot is meant for another app by now.
      const isSelected = this.#showing && (await this.#select());
      if (!isCurrent()) return;
      if (!isSelected) return this.#clearCard();
      const paint = await appViewAPI.waitForPaint(this.#appId, PAINT_WAIT_MS);
      if (!isCurrent()) return;
      if (!this.#showing) return this.#clearCard();
      if (isPaintReady(paint)) {
        this.place();
        this.#clearCard();
        return dispatchAppEvent(SDK_PREVIEW_RENDERED_EVENT, this.#appId);
      }
      console.warn(
        `[WcvAppView] ${phase} commit: appId=${this.#appId} paint=${paint.status} attempt=${attempt}`,
      );
      const isLast = attempt >= SURFACE_PAINT_MAX_RETRIES;
      this.status.setState({ card: { kind: isLast ? 'error' : 'waiting', phase } });
      if (isLast) return;
      await new Promise((resolve) => setTimeout(resolve, SURFACE_PAINT_RETRY_MS));
    }
  }

  #startCommit(transition: Transition): void {
    this.#commit(transition).then(
      () => this.#host.onPageReady(),
      (error) => this.#transition === transition && this.#fail('reload', error),
    );
  }

  #select(): Promise<boolean> {
    const expectedAppId = this.#appId;
    return appViewAPI.selectMainSurface(this.#appId, this.#host.measure(), { expectedAppId });
  }

  async #followUpdate(update: AppEvents[typeof APP_CONTENT_UPDATED_EVENT]) {
    const { op, installMode, activeMode } = update;
    // The copy that the view shows has not changed, and the user may be working in it.
    const isOther = installMode === 'branch' && activeMode === 'main';
    if (!this.#showing || isOther) return;
    if (op === 'create' && installMode === 'main') {
      // The view already shows the app that was just created.
      this.#content &&= this.#host.content();
      if (await this.#select().catch(() => false)) this.#adopt(this.#host.content());
      return;
    }
    const before = this.#transition;
    await this.#host.refreshFromDisk();
    // A refresh that changed the record has already started a reload.
    const hasReloaded = this.#transition && this.#transition !== before;
    if (!hasReloaded && this.#host.content().html) await this.#load('content-updated');
  }

  /** The main process loads the other copy itself; the surface only waits for its paint. */
  #beginSwitch(mode: AppMode | undefined): void {
    if (this.#showing && this.#content)
      this.#branchSwitch = this.#begin(`switch-${mode ?? 'mode'}`);
  }

  #endSwitch({ ok, noop, reason }: AppEvents[typeof APP_BRANCH_SWITCHED_EVENT]): void {
    const transition = this.#branchSwitch;
    this.#branchSwitch = undefined;
    if (!transition || transition !== this.#transition) return;
    if (noop) this.#clearCard();
    else if (ok !== false) this.#startCommit(transition);
    else this.status.setState({ card: { kind: 'error', phase: transition.phase, reason } });
  }

  #recover(notice: AppAutoRecoverNotice): void {
    const { appId, attempt, reason, thumbnailDataUrl } = notice;
    console.warn(`[WcvAppView] auto-recover ${appId} attempt=${attempt} reason=${reason}`);
    if (this.#host.content().html) void this.#load('auto-recover', thumbnailDataUrl);
    else this.#crash({ ...notice, reason: reason || 'Auto-recover (no html cached)' });
  }

  #fail(phase: LoadPhase, error: unknown): void {
    this.#crash({ reason: `${FAILURE_LABELS[phase]}: ${messageOf(error)}` });
  }

  #crash({ reason, thumbnailDataUrl }: Pick<AppCrashNotice, 'reason' | 'thumbnailDataUrl'>): void {
    this.#transition = undefined;
    this.status.setState({ card: { kind: 'crashed', reason }, image: thumbnailDataUrl ?? null });
  }

  #locate({ location, missingLibraries = [] }: AppSurfaceState): void {
    const isGone = location.kind === 'destroyed' || location.kind === 'hibernated';
    if (isGone && !this.#transition) this.#content = undefined;
    this.status.setState({ isInAppWindow: location.kind === 'app-window-tab', missingLibraries });
  }
}
