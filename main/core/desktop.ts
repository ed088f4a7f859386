// The running desktop: windows, dialogs, clipboard, sessions. `main/start.ts` starts it.
import type { Desktop } from '@kivostrell/desktop-runtime/interface';

let desktop: Desktop | undefined;

export function setDesktop(running: Desktop | undefined): void {
  desktop = running;
}

export function getDesktop(): Desktop {
  if (!desktop) throw new Error('NO_DESKTOP: the desktop has not been started');
  return desktop;
}

/** For code that also runs without a desktop. */
export const findDesktop = (): Desktop | undefined => desktop;
