// What menu, closing and re-activation ask of the desktop's own update. The updater provides it.

export interface DesktopUpdateAccess {
  /** Set while a downloaded update waits to be installed. */
  pendingVersion: string | undefined;
  /** This update can only be installed by hand. */
  needsManualInstallation: boolean;
  quitAndInstall(): void | Promise<void>;
  promptInstall(version: string): void | Promise<void>;
}

let update: DesktopUpdateAccess | undefined;

export function provideDesktopUpdate(provided: DesktopUpdateAccess | undefined): void {
  update = provided;
}

export const findDesktopUpdate = () => update;
