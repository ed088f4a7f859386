import type { RunRequest } from '../interface.ts';

/** The text of a message, without its images. */
export function textOf(message: RunRequest['message']): string {
  if (typeof message === 'string') return message;
  return message.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
}

/** Without what the user has pasted into it. */
export const writtenPartOf = (text: string, pastedTexts: readonly string[] = []): string =>
  pastedTexts.reduce((rest, pasted) => rest.replaceAll(pasted, '…'), text);

/** The beginning of what the user has written, on one line and without the notes of programs. */
export function startOf(text: string, maxLength: number): string {
  // A comment that is never closed is matched too, or each further one would search to the end again.
  const removeClosed = (comment: string, end: string) => (end ? '' : comment);
  const plain = text
    .replace(/<!--KIVOSTRELL_SYSTEM-->[\s\S]*?(<!--\/KIVOSTRELL_SYSTEM-->|$)/g, removeClosed)
    .replace(/<!--[\s\S]*?(-->|$)/g, removeClosed)
    .replace(/\s+/g, ' ')
    .trim();
  return plain.length > maxLength ? `${[...plain].slice(0, maxLength).join('')}…` : plain;
}
