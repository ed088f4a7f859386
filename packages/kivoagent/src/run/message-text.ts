import type { RunRequest } from '../interface.ts';

/** What the user wrote, without the images beside it. */
export function textOf(message: RunRequest['message']): string {
  if (typeof message === 'string') return message;
  return message.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
}
