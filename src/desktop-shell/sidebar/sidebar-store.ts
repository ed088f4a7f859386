// What the rows of the app list share.
import { create } from 'zustand';
import type { AppSurfaceLocationKind } from '../../../contracts/ipc/app-view.ts';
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

export function watchRunningApps(): (() => void) | undefined {
  return desktopAPI()?.onAppSurfaceStateChanged?.(({ appId, location }) => {
    const runningIds = new Set(useSidebar.getState().runningIds);
    if (NON_RUNNING_SURFACE_KINDS.includes(location.kind)) runningIds.delete(appId);
    else runningIds.add(appId);
    useSidebar.setState({ runningIds });
  });
}
