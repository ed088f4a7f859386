import type { RunRequest } from '../interface.ts';

/** The text of a message, without its images. */
export function textOf(message: RunRequest['message']): string {
  if (typeof message === 'string') return message;
  return message.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
}
