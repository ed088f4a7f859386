import type { EarlyText } from '../../../contracts/authoring/page-messages.ts';
import { findField, focusComposer, prefillComposer } from './input.ts';

let latest: EarlyText | undefined;

/**
 * Continues the field that the host has shown until now. This page takes the focus itself: while another
 * page gives it away, the browser loses keys.
 */
export function takeOver(early: EarlyText): void {
  const { text, selection, hasKeyboard } = early;
  const [start, end] = selection;
  const previous = latest?.hasKeyboard ? latest : undefined;
  latest = early;
  if (text !== previous?.text || `${selection}` !== `${previous.selection}`) {
    // The last keys there may be reported after the first ones here.
    const typed = previous ? findTypedText(previous) : '';
    if (typed)
      prefillComposer(text.slice(0, start) + typed + text.slice(end), start + typed.length);
    else prefillComposer(text, start, end);
  }
  // Later, since the next message may say that the user has gone elsewhere.
  if (hasKeyboard) setTimeout(() => latest === early && focusComposer());
}

/** What the user has typed into this field since it was filled. */
function findTypedText({ text, selection: [start, end] }: EarlyText): string {
  const value = findField()?.value ?? '';
  const [before, after] = [text.slice(0, start), text.slice(end)];
  const isContinued = value !== text && value.startsWith(before) && value.endsWith(after);
  return isContinued ? value.slice(before.length, value.length - after.length) : '';
}
