// Estimates a row's height for the scroll bar until the row has been measured.
import type { BodyPiece } from '../text/message-text.ts';
import type { ListRow } from './chat-rows.ts';

const lineHeight = 27;
const codeLineHeight = 21;
const charactersPerLine = 90;

export function estimateHeight(row: ListRow): number {
  if (row.kind !== 'message') return 80;
  const text = (row.segment?.pieces ?? []).reduce((height, piece) => height + heightOf(piece), 0);
  return text + (row.card ? 120 : 0) + (row.isFirst ? 20 : 0) + (row.isLast ? 32 : 0);
}

function heightOf(piece: BodyPiece): number {
  if (piece.kind === 'thinking') return 40;
  if (piece.kind === 'fence') return countLines(piece.code) * codeLineHeight + 60;
  const wrapped = Math.ceil(piece.text.length / charactersPerLine);
  return Math.max(wrapped, countLines(piece.text.trimEnd())) * lineHeight + 12;
}

function countLines(text: string): number {
  let count = 1;
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', end + 1)) count++;
  return count;
}
