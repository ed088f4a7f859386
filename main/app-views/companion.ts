import type { AppSurfaceLocation } from '../../contracts/ipc/app-view.ts';
import type { AppViewEntry } from './view-entry.ts';

/**
 * Something that lives as long as an app's view: tool calls, processes, browser tabs, devices, the
 * update prompt. It is created with each view. For the page's own events it listens on
 * `entry.wcSafe`. A hook that throws is logged and affects nothing else.
 */
export type CreateViewCompanion = (entry: AppViewEntry) => ViewCompanion | undefined;

export interface ViewCompanion {
  /** The manager is about to load or reload the app's page. */
  onLoadStarted?(): unknown;
  /** That load has ended, in the app's page or in the error page. */
  onLoadEnded?(): unknown;
  /** The view was attached, detached, resized, or moved to another window. */
  onPlaced?(location: AppSurfaceLocation): unknown;
  /** The shell's popovers have cut other holes into the view. */
  onHolesChanged?(): unknown;
  /** The view was selected for the main slot; also when it was there already. */
  onShown?(): unknown;
  /** A paint check saw content in this frame, a JPEG. */
  onPainted?(frame: Uint8Array): unknown;
  /** While true, the view must not be hibernated. */
  isBusy?(): boolean;
  /** The view is being destroyed. */
  dispose?(): unknown;
}

export function notifyCompanions(
  { appId, companions }: AppViewEntry,
  notify: (companion: ViewCompanion) => unknown,
): void {
  for (const companion of companions) {
    Promise.try(notify, companion).catch((error) =>
      console.warn(`[KivoAppView] a companion of ${appId} failed:`, error),
    );
  }
}
