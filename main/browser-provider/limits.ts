/** For one debugger command, and so for one page script. */
export const DEFAULT_TIMEOUT_MS = 30_000;
export const SCREENSHOT_TIMEOUT_MS = 12_000;
/** How long an evaluation waits for a dialog that a timer of its own may open. */
export const DIALOG_GRACE_WINDOW_MS = 150;
export const MAX_NODE_TEXT_CHARS = 180;

/** Rounds down, into the range. */
export const clamp = (value: number, min: number, max: number) =>
  Math.min(Math.max(Math.floor(value), min), max);
