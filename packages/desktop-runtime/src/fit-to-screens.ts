import type { Rectangle } from './interface.ts';

/**
 * Where a window can be seen completely: where it is if it can, else on the screen that shows most
 * of it, else on the first. The screens are given without their task bars.
 */
export function fitToScreens(window: Rectangle, screens: readonly Rectangle[]): Rectangle {
  const [first] = screens;
  if (!first) return window;
  const shown = screens.map((screen) => overlap(window, screen));
  const total = shown.reduce((sum, area) => sum + area, 0);
  if (total >= window.width * window.height) return window;
  const screen = screens[shown.indexOf(Math.max(...shown))] ?? first;
  const width = Math.min(window.width, screen.width);
  const height = Math.min(window.height, screen.height);
  return {
    x: clamp(window.x, screen.x, screen.x + screen.width - width),
    y: clamp(window.y, screen.y, screen.y + screen.height - height),
    width,
    height,
  };
}

function overlap(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(width, 0) * Math.max(height, 0);
}

const clamp = (value: number, least: number, most: number) =>
  Math.min(Math.max(value, least), most);
