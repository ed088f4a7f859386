// Markers for files that the agent has written, either as a whole message or at the end of one.
import type { ChatMessage } from '../../../store/chat/message.ts';
import { readPayload } from '../cards.ts';

const OPENING = '<!--KIVOAGENT_FILE:';
const CLOSING = '-->';

export function readFileMarker(
  content: string,
): { filePath: string; fileName: string } | undefined {
  const { filePath, fileName } =
    readPayload<{ filePath?: unknown; fileName?: unknown }>('FILE', content) ?? {};
  if (typeof filePath !== 'string') return undefined;
  const isNamed = typeof fileName === 'string';
  return { filePath, fileName: isNamed ? fileName : (filePath.split(/[/\\]/).at(-1) ?? '') };
}

/** Prose that ends in one file marker becomes two messages. */
export function splitGluedFileMarker(message: ChatMessage): ChatMessage[] {
  const { id, content } = message;
  const start = content.indexOf(OPENING);
  if (start <= 0) return [message];
  const end = content.trimEnd();
  const payload = end.slice(start + OPENING.length, -CLOSING.length);
  const prose = content.slice(0, start).trimEnd();
  const isGlued = end.endsWith(CLOSING) && payload && prose && !payload.includes(OPENING);
  if (!isGlued) return [message];
  const file: ChatMessage = {
    id: `${id}-file`,
    role: 'assistant',
    content: `${OPENING}${payload}${CLOSING}`,
    timestamp: message.timestamp,
  };
  return [{ ...message, content: prose }, file];
}
