// What was pasted into message fields. Others may have written it, so whoever sends a message looks here for
// its parts. Kept across restarts, as unsent messages are.
import type { ClipboardEvent, DragEvent } from 'react';

const storageKey = 'kivostrell-pasted-texts';
const maxStoredLength = 200_000;

/** Also those that don't fit into the storage. */
const pastedHere = new Set<string>();
/** What was last cut or copied from a message field. Its pasted parts are known already. */
let lastCopied = '';
let passOn: ((text: string) => void) | undefined;

type Field = HTMLInputElement | HTMLTextAreaElement;

function noteCopied({ currentTarget }: { currentTarget: Field }): void {
  const { value, selectionStart, selectionEnd } = currentTarget;
  lastCopied = value.slice(selectionStart ?? 0, selectionEnd ?? 0);
}

/** For every field whose text goes to an agent. */
export const pasteListeners = {
  onCopy: noteCopied,
  onCut: noteCopied,
  onDragStart: noteCopied,
  onPaste: ({ clipboardData }: ClipboardEvent) => notePasted(clipboardData.getData('text/plain')),
  onDrop: ({ dataTransfer }: DragEvent) => notePasted(dataTransfer.getData('text/plain')),
};

/** For a page whose unsent message may be shown by another one. */
export function passOnPasted(to: (text: string) => void): void {
  passOn = to;
}

export function notePasted(text: string): void {
  // The clipboard of some systems has other line breaks.
  if (!text || text.replaceAll('\r\n', '\n') === lastCopied) return;
  pastedHere.add(text);
  passOn?.(text);
  const stored = [text, ...readStored().filter((one) => one !== text)];
  while (stored.join('').length > maxStoredLength) stored.pop();
  try {
    localStorage.setItem(storageKey, JSON.stringify(stored));
  } catch {
    // They are still known until the page closes.
  }
}

export const readPastedTexts = (): string[] => [...new Set([...pastedHere, ...readStored()])];

function readStored(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]');
    return Array.isArray(stored) ? stored.filter((text) => typeof text === 'string') : [];
  } catch {
    return [];
  }
}
