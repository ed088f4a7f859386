// One zoom for the shell and everything in it. Levels are steps of 20 %: 0 is 100 %.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import type { Pushes } from '../../contracts/ipc/index.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import type { KeyPress } from '../debug/simulate/keys.ts';
import { shellWindowPorts } from './ports.ts';

const ZOOM_MIN = -3;
const ZOOM_MAX = 3;
export const ZOOM_STEP = 0.5;

/** Called by the shell page at start-up. */
export function initializeZoom(level: unknown): boolean {
  const window = getMainWindow();
  if (!window || typeof level !== 'number' || !Number.isFinite(level)) return false;
  applyZoomLevel(window, clampZoomLevel(level));
  return true;
}

export function zoomBy(step: number): void {
  const window = zoomTarget();
  if (window) zoomTo(window, clampZoomLevel(zoomLevelOf(window) + step));
}

export function resetZoom(): void {
  const window = zoomTarget();
  if (window) zoomTo(window, 0);
}

/** For a key that only scripts hear of, and not the menu. Returns the new zoom in percent, if it has one. */
export function zoomByKey({ key, modifiers }: KeyPress): number | undefined {
  const isWithControl = [2, 4].includes(modifiers & ~8);
  const step = { '+': ZOOM_STEP, '=': ZOOM_STEP, '-': -ZOOM_STEP, '0': 0 }[key];
  if (!isWithControl || step === undefined) return undefined;
  if (step) zoomBy(step);
  else resetZoom();
  return Math.round((zoomTarget()?.page.zoomFactor ?? 1) * 100);
}

function zoomTarget(): DesktopWindow | undefined {
  return getDesktop().focusedWindow ?? getMainWindow();
}

function zoomTo(window: DesktopWindow, level: number): void {
  applyZoomLevel(window, level);
  const channel: keyof Pushes = 'kivostrell:zoom-level';
  window.page.send(channel, level);
}

function applyZoomLevel(window: DesktopWindow, level: number): void {
  void window.page.setZoomFactor(1.2 ** level).catch(() => {});
  try {
    shellWindowPorts.findAppViews()?.setShellZoomLevel(level);
  } catch {
    // The shell keeps its new zoom even when the apps cannot follow.
  }
}

function clampZoomLevel(level: number): number {
  return Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, level));
}

function zoomLevelOf(window: DesktopWindow): number {
  const level = Math.log(window.page.zoomFactor) / Math.log(1.2);
  return Math.round(level * 1000) / 1000;
}
