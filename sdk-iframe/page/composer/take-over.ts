import type { EarlyText } from '../../../contracts/authoring/page-messages.ts';
import { findField, focusComposer, prefillComposer } from './input.ts';

let latest: EarlyText | undefined;
/** What was typed here and sent before the host had reported its last keys, which come first. */
let heldMessages: string[] = [];

/**
 * Continues the field that the host has shown until now. This page takes the focus itself: while another
 * page gives it away, the browser loses keys.
 */
export function takeOver(early: EarlyText, submit: () => void): void {
  const { text, selection, hasKeyboard } = early;
  const previous = latest?.hasKeyboard ? latest : undefined;
  latest = early;
  const typed = previous ? findTypedText(previous) : '';
  const sent = hasKeyboard ? [] : heldMessages;
  heldMessages = hasKeyboard ? heldMessages : [];
  if (sent.length > 0 || text !== previous?.text || `${selection}` !== `${previous.selection}`) {
    const [first = '', ...later] = [...sent, typed];
    insertInto(early, first);
    for (const message of later) {
      submit();
      prefillComposer(message);
    }
  }
  // Later, since the next message may say that the user has gone elsewhere.
  if (hasKeyboard) setTimeout(() => latest === early && focusComposer());
}

/** Keeps a message that the user sends until the host has reported its last keys. False if it has. */
export function holdMessage(): boolean {
  if (!latest?.hasKeyboard) return false;
  heldMessages.push(findTypedText(latest));
  insertInto(latest, '');
  return true;
}

function insertInto({ text, selection: [start, end] }: EarlyText, typed: string): void {
  if (!typed) prefillComposer(text, start, end);
  else prefillComposer(text.slice(0, start) + typed + text.slice(end), start + typed.length);
}

/** What the user has typed into this field since it was filled. */
function findTypedText({ text, selection: [start, end] }: EarlyText): string {
  const value = findField()?.value ?? '';
  const [before, after] = [text.slice(0, start), text.slice(end)];
  const isContinued = value !== text && value.startsWith(before) && value.endsWith(after);
  return isContinued ? value.slice(before.length, value.length - after.length) : '';
}
