import type { Bridge, DesktopWindow, View } from '@kivostrell/desktop-runtime/interface';
import type { AppViewBounds } from '../../contracts/ipc/app-view.ts';
import { definePorts } from '../core/ports.ts';
import type { CreateViewCompanion } from './companion.ts';

/** A view on its way into the App Window. */
export interface AppWindowTab {
  appId: string;
  view: View;
  readTitle(): string;
  iconColor?: string;
  onLayout(isVisible: boolean, bounds: AppViewBounds, window: DesktopWindow): void;
  /** Call it once the view has left the App Window. */
  onClosed(): void;
}

/** What the manager needs from the App Window. */
export interface AppWindowTabs {
  addTab(tab: AppWindowTab): void;
  closeTab(appId: string): void;
  showTab(appId: string): void;
}

export const appViewPorts = definePorts<{
  /** Scripts that run in every app page before its own. They may load lazily. */
  bridges: readonly (() => Bridge | Promise<Bridge>)[];
  companions: readonly CreateViewCompanion[];
  /** The app was closed. It may have been hibernated, and then had no view. */
  afterClose: readonly ((appId: string) => unknown)[];
  findAppWindow(): AppWindowTabs | undefined;
}>({
  bridges: [],
  companions: [],
  afterClose: [],
  findAppWindow: () => undefined,
});
