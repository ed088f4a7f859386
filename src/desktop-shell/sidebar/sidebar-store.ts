// What the rows of the app list share.
import { create } from 'zustand';
import type { AppSurfaceLocationKind, AppSurfaceState } from '../../../contracts/ipc/app-view.ts';
import { desktopAPI } from '../../desktop-api.ts';

const NON_RUNNING_SURFACE_KINDS: AppSurfaceLocationKind[] = ['destroyed', 'hibernated', 'headless'];

interface SidebarState {
  search: string;
  /** The row that Tab reaches. */
  focusedId: string | null;
  dragFromId: string | null;
  dragOverId: string | null;
  runningIds: ReadonlySet<string>;
}

export const useSidebar = create<SidebarState>(() => ({
  search: '',
  focusedId: null,
  dragFromId: null,
  dragOverId: null,
  runningIds: new Set(),
}));

export const endDrag = () => useSidebar.setState({ dragFromId: null, dragOverId: null });

const isRunning = ({ location }: AppSurfaceState) =>
  !NON_RUNNING_SURFACE_KINDS.includes(location.kind);

export function watchRunningApps(): (() => void) | undefined {
  const api = desktopAPI();
  // Apps outlive a reload of the shell, and other layouts open and close them without a sidebar.
  api?.appViewListSurfaceStates?.().then(
    (states) => {
      const runningIds = new Set(states.filter(isRunning).map(({ appId }) => appId));
      useSidebar.setState({ runningIds });
    },
    () => {},
  );
  return api?.onAppSurfaceStateChanged?.((state) => {
    const runningIds = new Set(useSidebar.getState().runningIds);
    if (isRunning(state)) runningIds.add(state.appId);
    else runningIds.delete(state.appId);
    useSidebar.setState({ runningIds });
  });
}
