// Where each app's view lives. The shell announces which app it intends for the main slot; a select
// for an app that it has left meanwhile is refused, so a slow load never covers a later choice.
import type { DesktopWindow, Hole } from '@kivostrell/desktop-runtime/interface';
import type {
  AppSurfaceLocation,
  AppSurfaceState,
  AppViewBounds,
  MainSurfaceIntent,
  MainSurfaceSelectOptions,
} from '../../contracts/ipc/app-view.ts';
import { pushToShell } from '../ipc/push.ts';
import { notifyCompanions } from './companion.ts';
import { type AppWindowTab, appViewPorts } from './ports.ts';
import type { AppViewEntry } from './view-entry.ts';

/** Outlives the app's view. */
type SurfaceRecord = Pick<
  AppSurfaceState,
  'generation' | 'appRevision' | 'missingLibraries' | 'location'
>;

const UNPLACED_BOUNDS = { x: 0, y: 0, width: 1024, height: 768 };

export class Surfaces {
  readonly #window: DesktopWindow;
  readonly #views: ReadonlyMap<string, AppViewEntry>;
  readonly #records = new Map<string, SurfaceRecord>();
  /** Also kept while an app has no view yet: a resize during its load must not get lost. */
  readonly #bounds = new Map<string, AppViewBounds>();
  readonly #showFailureReasons = new Map<string, string>();
  #active: AppViewEntry | undefined;
  #intent: MainSurfaceIntent = { appId: null, generation: 0 };
  #holes: readonly Hole[] = [];
  #hasModal = false;
  /** Gets the keyboard as soon as its view shows with no modal above it. */
  #keyboardHeir: string | undefined;

  constructor(window: DesktopWindow, views: ReadonlyMap<string, AppViewEntry>) {
    this.#window = window;
    this.#views = views;
    // The user goes on elsewhere, and not just in a dialog.
    window.page.on('pointer-down', () => {
      if (!this.#hasModal) this.#keyboardHeir = undefined;
    });
  }

  /** The view in the main slot. */
  get active(): AppViewEntry | undefined {
    return this.#active;
  }

  /** The shell's dialog lies above the views. */
  get hasModal(): boolean {
    return this.#hasModal;
  }

  get intent(): MainSurfaceIntent {
    return this.#intent;
  }

  getSurfaceState(appId: string): AppSurfaceState | null {
    const record = this.#records.get(appId);
    return record ? this.#toState(appId, record) : null;
  }

  listSurfaceStates(): AppSurfaceState[] {
    return [...this.#records].map(([appId, record]) => this.#toState(appId, record));
  }

  locationOf(appId: string): AppSurfaceLocation | undefined {
    return this.#records.get(appId)?.location;
  }

  /** The app's place in the shell window. */
  boundsOf(appId: string): AppViewBounds {
    return this.#bounds.get(appId) ?? UNPLACED_BOUNDS;
  }

  showFailureReasonOf(appId: string): string {
    return this.#showFailureReasons.get(appId) ?? 'unknown';
  }

  setMainSurfaceIntent(appId: string | null): MainSurfaceIntent {
    this.#intent = { appId, generation: this.#intent.generation + 1 };
    if (this.#keyboardHeir !== appId) this.#keyboardHeir = undefined;
    if (this.#active?.appId !== appId) this.#detachMainSurface();
    return this.#intent;
  }

  selectMainSurface(
    appId: string | null,
    bounds?: AppViewBounds,
    { expectedAppId, intentGeneration }: MainSurfaceSelectOptions = {},
  ): boolean {
    if (expectedAppId !== undefined && expectedAppId !== this.#intent.appId) return false;
    if (typeof intentGeneration === 'number' && intentGeneration !== this.#intent.generation) {
      return false;
    }
    if (appId === null) {
      this.#detachMainSurface();
      return true;
    }
    if (bounds) this.setBounds(appId, bounds);
    return this.showView(appId);
  }

  /** Puts the view in the main slot, whatever the intent. Never reloads. */
  showView(appId: string): boolean {
    const entry = this.#views.get(appId);
    if (!entry) return this.#refuseShow(appId, 'no live view');
    if (this.#window.isDestroyed) return this.#refuseShow(appId, 'main window is gone');
    if (this.#isTab(appId)) return this.#refuseShow(appId, 'view is in the App Window');

    if (this.#active !== entry) {
      this.#detachMainSurface();
      const bounds = this.boundsOf(appId);
      entry.view.setBounds(bounds);
      entry.view.setHoles(this.#holes);
      entry.view.setVisible(true);
      this.#window.addView(entry.view);
      this.#active = entry;
      this.record(appId, { kind: 'main-slot', windowId: this.#window.id, visible: true, bounds });
      this.#returnKeyboard();
    }
    notifyCompanions(entry, (companion) => companion.onShown?.());
    return true;
  }

  setBounds(appId: string, bounds: AppViewBounds): void {
    this.#bounds.set(appId, bounds);
    const entry = this.#views.get(appId);
    const record = this.#records.get(appId);
    if (!entry || !record || this.#isTab(appId)) return;
    entry.view.setBounds(bounds);
    const location = { ...record.location, bounds };
    record.location = location;
    notifyCompanions(entry, (companion) => companion.onPlaced?.(location));
  }

  /** Raises the shell above the views for a modal, and cuts holes for its popovers. */
  setOverlays(hasModal: boolean, holes: readonly Hole[]): void {
    if (hasModal !== this.#hasModal) {
      this.#hasModal = hasModal;
      this.#window.setPageOnTop(hasModal);
      if (hasModal) {
        this.#window.page.focus();
        if (this.#active?.page.hasFocus) this.#keyboardHeir = this.#active.appId;
      } else this.#returnKeyboard();
    }
    this.#holes = holes;
    if (!this.#active) return;
    this.#active.view.setHoles(holes);
    notifyCompanions(this.#active, (companion) => companion.onHolesChanged?.());
  }

  /** Once the app has a view again, and no modal lies above it. */
  #returnKeyboard(): void {
    const active = this.#active;
    if (this.#hasModal || !active || active.appId !== this.#keyboardHeir) return;
    active.page.focus();
    // A new page cannot take it yet: it gets it again as its load ends.
    if (active.source) this.#keyboardHeir = undefined;
  }

  /** For the app that the user has just opened with the mouse: the next keys are meant for it. */
  giveKeyboard(appId: string): void {
    this.#keyboardHeir = appId;
    this.#returnKeyboard();
  }

  /** For the shell's page. The view doesn't get it back either from a modal that is about to close. */
  takeKeyboard(): void {
    this.#keyboardHeir = undefined;
    this.#window.page.focus();
  }

  /** Attaches the view in the main slot again, which forces a fresh frame. False for other views. */
  nudge(appId: string): boolean {
    const entry = this.#active;
    if (entry?.appId !== appId) return false;
    this.#window.addView(entry.view);
    entry.page.repaint();
    const location = this.locationOf(appId);
    if (location) notifyCompanions(entry, (companion) => companion.onPlaced?.(location));
    return true;
  }

  /** Hands the view to the App Window. Throws a bare error code. */
  openTab(appId: string, label: Pick<AppWindowTab, 'readTitle' | 'iconColor'>): void {
    const entry = this.#views.get(appId);
    if (!entry) throw new Error('NOT_FOUND');
    const appWindow = appViewPorts.findAppWindow();
    if (!appWindow) throw new Error('NO_APP_WINDOW');

    if (this.#active === entry) this.#detachMainSurface();
    if (!this.#isTab(appId)) this.record(appId, { kind: 'app-window-tab', tabId: appId });
    appWindow.addTab({
      appId,
      view: entry.view,
      ...label,
      onLayout: (visible, bounds, { id: windowId }) => {
        if (!this.#isTab(appId)) return;
        const tab = { tabId: appId, windowId, visible, active: visible, bounds };
        this.record(appId, { kind: 'app-window-tab', ...tab });
      },
      onClosed: () => {
        entry.view.setBounds(this.boundsOf(appId));
        this.suspend(appId);
        pushToShell('kivo:app-fullscreen-closed', { appId });
      },
    });
  }

  closeTab(appId: string): void {
    if (this.#isTab(appId)) appViewPorts.findAppWindow()?.closeTab(appId);
  }

  /** Takes the view out of whichever window shows it. If it had the keyboard, the next view gets it. */
  release(appId: string, hasSuccessor: boolean): void {
    this.closeTab(appId);
    if (this.#active?.appId !== appId) return;
    // The view may not have told yet that it has lost the keyboard to the shell's page.
    const hasKeyboard = this.#active.page.hasFocus && !this.#window.page.hasFocus;
    if (hasSuccessor && hasKeyboard) this.#keyboardHeir = appId;
    this.#detachMainSurface();
  }

  suspend(appId: string): void {
    this.record(appId, { kind: 'suspended', visible: false, hiddenAt: Date.now() });
  }

  record(appId: string, location: AppSurfaceLocation): void {
    const known = this.#records.get(appId);
    this.#publish(appId, { ...known, generation: (known?.generation ?? 0) + 1, location });
    const entry = this.#views.get(appId);
    if (entry) notifyCompanions(entry, (companion) => companion.onPlaced?.(location));
  }

  /** For a temporary id, which never comes back. */
  forget(appId: string): void {
    this.#records.delete(appId);
    this.#bounds.delete(appId);
    this.#showFailureReasons.delete(appId);
  }

  recordPage(appId: string, page: Pick<SurfaceRecord, 'appRevision' | 'missingLibraries'>): void {
    const known = this.#records.get(appId);
    if (known) this.#publish(appId, { ...known, ...page });
    this.#returnKeyboard();
  }

  #publish(appId: string, record: SurfaceRecord): void {
    this.#records.set(appId, record);
    pushToShell('kivo:app-surface-state-changed', this.#toState(appId, record));
  }

  #detachMainSurface(): void {
    const entry = this.#active;
    if (!entry) return;
    this.#active = undefined;
    this.#window.removeView(entry.view);
    entry.view.setHoles([]);
    this.suspend(entry.appId);
  }

  /** The app that fills the window's main slot, or is about to. */
  get frontAppId(): string | null {
    return this.#active?.appId ?? this.#intent.appId;
  }

  #isTab(appId: string): boolean {
    return this.locationOf(appId)?.kind === 'app-window-tab';
  }

  #refuseShow(appId: string, reason: string): false {
    this.#showFailureReasons.set(appId, reason);
    return false;
  }

  #toState(appId: string, record: SurfaceRecord): AppSurfaceState {
    return {
      appId,
      ...record,
      mainActiveAppId: this.frontAppId,
      mainSurfaceIntentAppId: this.#intent.appId,
      mainSurfaceIntentGeneration: this.#intent.generation,
    };
  }
}
