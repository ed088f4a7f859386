// What closing a window means, on each platform and with an update waiting.

/** Whether closing only hides the window: true where the user has a way to bring it back. */
export function closeHides(facts: {
  platform: NodeJS.Platform;
  hasTray: boolean;
  isQuitting: boolean;
  hasPendingUpdate: boolean;
}): boolean {
  if (facts.isQuitting || facts.hasPendingUpdate) return false;
  return facts.platform === 'darwin' || (facts.platform === 'win32' && facts.hasTray);
}

export interface LastWindowFacts {
  wasMainWindowEverCreated: boolean;
  needsManualInstallation: boolean;
  hasPendingUpdate: boolean;
  isAuthoringServerRunning: boolean;
}

export function afterLastWindow(facts: LastWindowFacts): 'stay' | 'quit' | 'install-update' {
  // Start-up may open and close hidden windows before the first real one.
  if (!facts.wasMainWindowEverCreated) return 'stay';
  const canInstall = facts.hasPendingUpdate && !facts.needsManualInstallation;
  if (canInstall && !facts.isAuthoringServerRunning) return 'install-update';
  // Nothing leads back to a program without a window. On macOS, where closing only hides it, the
  // Dock icon belongs to the browser, which the user or a crash has ended. A quit installs a waiting
  // update too.
  return 'quit';
}
