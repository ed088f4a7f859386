import type { DesktopWindow, Download } from '@kivostrell/desktop-runtime/interface';
import { definePorts } from '../core/ports.ts';

/** What closing, zooming, downloads and GPU recovery need from the app view manager. */
interface ShellAppViews {
  destroyAll(): void;
  /** Rebuilds every live app view after the GPU process was lost. */
  handleGpuProcessLoss(reason: string): void | Promise<void>;
  /** Asks every live app view to repaint, and recovers those that cannot. */
  probeAllLiveWcv(reason: string): void | Promise<void>;
  logDiagnostic(type: string, fields: Record<string, unknown>): void;
  setShellZoomLevel(level: number): void;
  /** Where to save a download; undefined unless an app's view started it. */
  acceptDownload(download: Download): string | undefined;
}

/** What the menu, closing and re-activation need from the desktop updater. */
interface DesktopUpdate {
  /** Set while a downloaded update waits to be installed. */
  pendingVersion: string | undefined;
  /** This update can only be installed by hand. */
  needsManualInstallation: boolean;
  quitAndInstall(): void | Promise<void>;
  promptInstall(version: string): void | Promise<void>;
}

export const shellWindowPorts = definePorts<{
  findAppViews(): ShellAppViews | undefined;
  findDesktopUpdate(): DesktopUpdate | undefined;
  /** Closes the tab or the app in front of the user. False if there is only the chat. */
  closeFrontApp(): boolean;
  isAuthoringServerRunning(): boolean;
  serveAppFrame(request: Request): Response | Promise<Response>;
  /** Called for each new shell window before its page loads. On macOS there can be several in turn. */
  onWindowCreated: readonly ((window: DesktopWindow) => void)[];
}>({
  findAppViews: () => undefined,
  findDesktopUpdate: () => undefined,
  closeFrontApp: () => false,
  isAuthoringServerRunning: () => false,
  serveAppFrame: () => new Response(null, { status: 404 }),
  onWindowCreated: [],
});
