/**
 * Follows Markdown piece by piece, to tell what the model says from what it only shows. In doubt the
 * text counts as shown: an unfinished code span lasts until the end of its paragraph.
 */
export class CodeTracker {
  /** The opening of the code block that is not closed yet. */
  #fence = '';
  /** The length of the backtick run that opened a code span. */
  #spanTicks = 0;
  #isAtLineStart = true;
  #isQuotedLine = false;

  /** A piece may end anywhere but inside a run of backticks or tildes. */
  take(text: string): void {
    for (const [line] of text.matchAll(/[^\n]*\n|[^\n]+/g)) {
      this.#takeLine(line);
      this.#isAtLineStart = line.endsWith('\n');
    }
  }

  /** Whether the text that follows is code or a block quote. */
  get isInCode(): boolean {
    const isQuotedLine = this.#isQuotedLine && !this.#isAtLineStart;
    return this.#fence !== '' || this.#spanTicks > 0 || isQuotedLine;
  }

  #takeLine(line: string): void {
    if (this.#isAtLineStart) {
      const [start = '', fence = ''] =
        /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+)*(`{3,}(?!`)(?!.*`)|~{3,})/.exec(line) ?? [];
      if (this.#fence) {
        const isEnd = fence.startsWith(this.#fence) && !line.slice(start.length).trim();
        if (isEnd) this.#fence = '';
        return;
      }
      this.#fence = fence;
      if (fence || !line.trim()) this.#spanTicks = 0;
      this.#isQuotedLine = /^(?: {4}| {0,3}[\t>])/.test(line);
    }
    if (this.#fence) return;
    for (const [{ length }] of line.matchAll(/`+/g)) {
      if (this.#spanTicks === 0) this.#spanTicks = length;
      else if (this.#spanTicks === length) this.#spanTicks = 0;
    }
  }
}
