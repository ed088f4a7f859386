// Where tabs and popups go. A tab never leaves its app's view, whatever the app reports.
import type { Rectangle } from '@kivostrell/desktop-runtime/interface';
import { isRecord } from '../../contracts/records.ts';

const MIN_INTERACTIVE_SURFACE_SIZE = 32;
const POPUP = { width: 800, height: 600, margin: 16, captionHeight: 32 };

/** An untrusted rectangle. A value that is no number makes it unusable. */
export function readRectangle(value: unknown): Rectangle {
  const read = (name: string) => Math.max(0, Number((isRecord(value) && value[name]) ?? 0));
  return { x: read('x'), y: read('y'), width: read('width'), height: read('height') };
}

/** From the CSS pixels of the app's page to the window. Undefined if too little is left of it. */
export function placeInShell(
  wanted: Rectangle,
  shell: Rectangle,
  zoomFactor: number,
): Rectangle | undefined {
  const scale = (length: number, limit: number) => Math.min(Math.round(length * zoomFactor), limit);
  const left = scale(wanted.x, shell.width);
  const top = scale(wanted.y, shell.height);
  const width = scale(wanted.width, shell.width - left);
  const height = scale(wanted.height, shell.height - top);
  const isUsable = Math.min(width, height) >= MIN_INTERACTIVE_SURFACE_SIZE;
  return isUsable ? { x: shell.x + left, y: shell.y + top, width, height } : undefined;
}

/** Centered over the tab, with room for the caption. */
export function placePopup(tab: Rectangle): Rectangle {
  const { margin, captionHeight } = POPUP;
  const width = Math.max(0, Math.min(POPUP.width, tab.width - 2 * margin));
  const height = Math.max(0, Math.min(POPUP.height, tab.height - 2 * margin - captionHeight));
  const x = tab.x + Math.round((tab.width - width) / 2);
  return { x, y: tab.y + Math.round((tab.height - height + captionHeight) / 2), width, height };
}
