// Splits markdown into pieces that are parsed and rendered independently. Only the last piece of a
// streaming text changes, so the cost per frame does not grow with the answer.

interface ProsePiece {
  kind: 'prose';
  text: string;
  /** This piece continues the previous piece's list. */
  continuesList?: true;
}

interface FencePiece {
  kind: 'fence';
  /** The info string after the opening fence. */
  info: string;
  code: string;
  isOpen: boolean;
}

export type TextPiece = ProsePiece | FencePiece;

interface Fence {
  mark: string;
  info: string;
  codeStart: number;
  /** Inside a list item the fence belongs to the list's piece. */
  isNested: boolean;
}

const openingFence = /^( *)(`{3,}(?=[^`]*$)|~{3,})(.*)$/;
const listMarker = /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const linkDefinition = /^\[(?!\^)[^\]]+\]:\s*\S+(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?\s*$/;
const longList = 4_000;
const longParagraph = 8_000;

export class TextPieces {
  private finishedDefinitions = '';
  private text = '';
  private finished: TextPiece[] = [];
  private pieceStart = 0;
  private lineStart = 0;
  private fence: Fence | undefined;
  private isAfterBlank = false;
  private isInList = false;
  private continuesList = false;

  /** Link reference definitions apply to the whole text. The last may lack its line break. */
  get linkDefinitions(): string {
    const lastLine = this.text.slice(this.lineStart);
    const endsWithDefinition = !this.fence && linkDefinition.test(lastLine);
    return this.finishedDefinitions + (endsWithDefinition ? `${lastLine}\n` : '');
  }

  /** Returns all pieces. Finished ones keep their identity as the text grows. */
  update(text: string): TextPiece[] {
    if (!text.startsWith(this.text)) this.restart();
    this.text = text;
    for (;;) {
      const lineEnd = text.indexOf('\n', this.lineStart);
      if (lineEnd < 0) break;
      const isAlreadyCut = this.pieceStart > this.lineStart;
      if (!isAlreadyCut) this.readLine(text.slice(this.lineStart, lineEnd), lineEnd + 1);
      this.cutLongLine(lineEnd);
      this.lineStart = lineEnd + 1;
    }
    this.cutLongLine(text.length);
    const last = this.pieceUpTo(text.length, true);
    return last ? [...this.finished, last] : [...this.finished];
  }

  private restart(): void {
    this.finishedDefinitions = '';
    this.finished = [];
    this.lineStart = 0;
    this.isAfterBlank = false;
    this.startPiece(0);
  }

  private readLine(line: string, nextLine: number): void {
    const { fence, lineStart } = this;
    if (fence) {
      if (!closes(fence, line)) return;
      if (fence.isNested) this.fence = undefined;
      else this.finishPiece(lineStart, nextLine);
      return;
    }
    if (line.trim() === '') {
      this.isAfterBlank = true;
      return;
    }
    const isIndented = /^\s/.test(line);
    const isListItem = listMarker.test(line);
    const length = lineStart - this.pieceStart;
    const opened = openingFence.exec(line);
    if (opened) {
      const [, indent = '', mark = '', info = ''] = opened;
      const isNested = indent !== '';
      if (!isNested) this.finishPiece(lineStart);
      this.fence = { mark, info: ownCopy(info.trim()), codeStart: nextLine, isNested };
    } else if (isListItem && this.isInList) {
      if (length > longList) {
        this.finishPiece(lineStart);
        this.continuesList = true;
      }
    } else if (!isIndented) {
      const isTooLong = length > longParagraph && !line.includes('|');
      if (this.isAfterBlank || line.startsWith('#') || isTooLong) this.finishPiece(lineStart);
    }
    if (isListItem) this.isInList = true;
    if (linkDefinition.test(line)) this.finishedDefinitions += `${line}\n`;
    this.isAfterBlank = false;
  }

  /** Splits a very long line at the end of a sentence, or else of a word. */
  private cutLongLine(lineEnd: number): void {
    for (;;) {
      const from = Math.max(this.pieceStart, this.lineStart);
      if (this.fence || lineEnd - from <= 2 * longParagraph) return;
      const part = this.text.slice(from, from + longParagraph);
      const sentenceEnd = Math.max(part.lastIndexOf('. '), part.lastIndexOf('。'));
      const cut = sentenceEnd > 0 ? sentenceEnd : part.lastIndexOf(' ');
      this.finishPiece(from + (cut > 0 ? cut + 1 : longParagraph));
    }
  }

  private finishPiece(end: number, nextStart = end): void {
    const piece = this.pieceUpTo(end, false);
    if (piece?.kind === 'prose') piece.text = ownCopy(piece.text);
    if (piece?.kind === 'fence') piece.code = ownCopy(piece.code);
    if (piece) this.finished.push(piece);
    this.startPiece(nextStart);
  }

  private startPiece(start: number): void {
    this.pieceStart = start;
    this.fence = undefined;
    this.isInList = false;
    this.continuesList = false;
  }

  private pieceUpTo(end: number, isOpen: boolean): TextPiece | undefined {
    if (this.fence && !this.fence.isNested) {
      const { info, codeStart } = this.fence;
      const lastLine = this.text.slice(Math.max(codeStart, this.lineStart), end);
      // The closing fence may have arrived in part.
      const isClosing = isOpen && /^[`~]+$/.test(lastLine);
      const code = this.text.slice(codeStart, isClosing ? end - lastLine.length : end);
      return { kind: 'fence', info, code, isOpen };
    }
    const text = this.text.slice(this.pieceStart, end);
    if (text.trim() === '') return undefined;
    return { kind: 'prose', text, ...(this.continuesList && { continuesList: true }) };
  }
}

function closes({ mark }: Fence, line: string): boolean {
  const trimmed = line.trim();
  return trimmed.length >= mark.length && trimmed === mark.charAt(0).repeat(trimmed.length);
}

/** Forces a copy: a sliced string would keep its whole source string in memory. */
const ownCopy = (part: string) => ` ${part}`.slice(1);
