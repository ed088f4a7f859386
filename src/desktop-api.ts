// How pages reach the main process. Outside the desktop there is no such object, and any member may
// be missing, so ask with `desktopAPI()?.member?.(…)`.
import type { DesktopApi } from '../contracts/ipc/desktop-api.ts';

export const desktopAPI = (): DesktopApi | undefined =>
  (globalThis as { desktopAPI?: DesktopApi }).desktopAPI;
