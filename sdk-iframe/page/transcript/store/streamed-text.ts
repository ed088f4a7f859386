const minResentLength = 3;
const maxCoincidenceLength = 24;

/** Whether the piece resends the whole text so far. Other repeats ("10", "00") are real text. */
export const resendsText = (text: string, piece: string) =>
  text.length >= minResentLength && piece.length > text.length && piece.startsWith(text);

/** What is new in a piece of a stream that is known to resend text. */
export function dedupeAssistantDelta(text: string, piece: string): string {
  for (let overlap = Math.min(text.length, piece.length); overlap > 0; overlap--) {
    if (text.endsWith(piece.slice(0, overlap))) return piece.slice(overlap);
  }
  return piece.length > maxCoincidenceLength && text.includes(piece) ? '' : piece;
}
