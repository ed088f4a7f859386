// How pages reach the main process. Outside the desktop there is no such object, and any member may
// be missing, so call it as `desktopAPI()?.member?.(…)`.
import type { DesktopApi } from '../contracts/ipc/desktop-api.ts';

export const desktopAPI = (): DesktopApi | undefined =>
  (globalThis as { desktopAPI?: DesktopApi }).desktopAPI;
