// What start-up, zoom and recovery ask of the app views. The app views provide their manager here
// when they have one; until then every request simply finds nobody.

export interface AppViewManagerAccess {
  destroyAll(): void;
  /** Rebuilds every live app view after the GPU process was lost. */
  handleGpuProcessLoss(reason: string): void | Promise<void>;
  /** Asks every live app view to repaint; one that cannot is recovered by the manager. */
  probeAllLiveWcv(reason: string): void | Promise<void>;
  logDiagnostic(type: string, fields: Record<string, unknown>): void;
  setShellZoomLevel(level: number): void;
  /** The app's next load reads its page from disk. */
  invalidateAppLoadCache(appId: string): void;
  /** Loads the app's page anew; false when the app has no view. */
  reloadAppToEntry(appId: string, options?: { forceDiskHtml?: boolean }): Promise<boolean>;
  /** The managed view that a page belongs to. */
  findByWebContentsId(pageId: number): object | undefined;
  destroyView(appId: string): void | Promise<void>;
}

let manager: AppViewManagerAccess | undefined;

export function provideAppViewManager(provided: AppViewManagerAccess | undefined): void {
  manager = provided;
}

export const findAppViewManager = () => manager;
