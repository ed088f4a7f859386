/** Colours are CSS values that follow the theme. */
type ColoredText = [text: string, color: string | undefined];
export type ColoredLine = ColoredText[];

export type HighlightRequest =
  /** The next whole lines of a text. */
  { id: number; language: string; code: string } | { id: number; isOver: true };

export interface HighlightReply {
  id: number;
  lines: ColoredLine[];
}
