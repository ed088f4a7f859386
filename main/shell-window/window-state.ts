// Persists the shell window's bounds and theme between runs.
import { join } from 'node:path';
import type { DesktopWindow, Rectangle } from '@kivostrell/desktop-runtime/interface';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';

interface WindowState {
  bounds: Rectangle;
  isMaximized: boolean;
  theme: 'dark' | 'light';
}

const stateFile = () => join(getUserDataDir(), 'window-state.json');

export const readWindowState = () => readStateFile(stateFile(), isWindowState);

/** Synchronous, since the window is about to go. */
export function saveWindowState(window: DesktopWindow, theme: WindowState['theme']): void {
  const state: WindowState = { bounds: window.bounds, isMaximized: window.isMaximized, theme };
  try {
    replaceFileSync(stateFile(), JSON.stringify(state));
  } catch (error) {
    console.warn(`[window-state] not saved: ${(error as Error).message}`);
  }
}

function isWindowState(value: unknown): value is WindowState {
  const { bounds, isMaximized, theme } = (value ?? {}) as Partial<WindowState>;
  const isSize = (length: unknown) => Number.isFinite(length) && (length as number) > 0;
  return (
    typeof isMaximized === 'boolean' &&
    (theme === 'dark' || theme === 'light') &&
    Number.isFinite(bounds?.x) &&
    Number.isFinite(bounds?.y) &&
    isSize(bounds?.width) &&
    isSize(bounds?.height)
  );
}
