// Persists the shell window's bounds and theme between runs.
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DesktopWindow, Rectangle } from '@kivostrell/desktop-runtime/interface';
import { renameWithRetrySync } from '@kivostrell/node-kit/atomic-write';
import { reportDamagedFile } from '../core/damage-reports.ts';
import { getUserDataDir } from '../core/paths.ts';

interface WindowState {
  bounds: Rectangle;
  isMaximized: boolean;
  theme: 'dark' | 'light';
}

const stateFile = () => join(getUserDataDir(), 'window-state.json');

/** Undefined when there is no usable state. A damaged file is renamed, never overwritten. */
export function readWindowState(): WindowState | undefined {
  const file = stateFile();
  if (!existsSync(file)) return undefined;
  try {
    const state = JSON.parse(readFileSync(file, 'utf8'));
    if (isWindowState(state)) return state;
    throw new Error('it does not hold the place of a window');
  } catch (error) {
    console.warn(
      `[window-state] ${file} cannot be used (${(error as Error).message}). ` +
        `The window opens in its usual place; the file was kept as ${file}.damaged`,
    );
    try {
      renameSync(file, `${file}.damaged`);
      reportDamagedFile({ kind: 'set-aside', path: file, copyPath: `${file}.damaged` });
    } catch {
      // A file that cannot be moved is simply left alone.
    }
    return undefined;
  }
}

/** Synchronous, since the window is about to go. */
export function saveWindowState(window: DesktopWindow, theme: WindowState['theme']): void {
  const file = stateFile();
  try {
    const state: WindowState = { bounds: window.bounds, isMaximized: window.isMaximized, theme };
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(`${file}.tmp`, JSON.stringify(state));
    renameWithRetrySync(`${file}.tmp`, file);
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
