/** Colours are CSS values that follow the theme. */
type ColoredText = [text: string, color: string | undefined];
export type ColoredLine = ColoredText[];

export type HighlightRequest =
  /** The next complete lines of a code block. */
  { id: number; language: string; code: string } | { id: number; isDisposed: true };

export interface HighlightReply {
  id: number;
  lines: ColoredLine[];
}
