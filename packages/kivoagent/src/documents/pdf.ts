import { fileURLToPath } from 'node:url';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { getDocumentProxy, getResolvedPDFJS, renderPageAsImage } from 'unpdf';
import type { Block } from './read-document.ts';
import { isMostlyRightToLeft, rightToLeft, toReadingOrder } from './right-to-left.ts';

/** Many Chinese and Japanese files name their character encoding without including it. */
const encodings = new URL('../../../../node_modules/pdfjs-dist/cmaps', import.meta.url);

/** Readable for a model, and within the limits of the common providers. */
const imageHeight = 1_500;
/** More than a sheet of paper that was scanned with 600 dots per inch. */
const maxImagePixels = 80_000_000;

type Pdf = Awaited<ReturnType<typeof getDocumentProxy>>;
type Page = Awaited<ReturnType<Pdf['getPage']>>;

/** Shorter text may be no more than the name that a scanning app adds to each picture. */
const minTextLength = 200;

/** Stands for a letter whose meaning the file doesn't tell, as in many files in Indian scripts. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the reader writes such a letter's number.
const unknownLetter = /[\0-\x08]/;
const maxUnknownLetters = 5;

/** Pages can be seen as images where their text doesn't tell all, as in a scan or beside a signature. */
export async function* readPdf(bytes: Uint8Array): AsyncGenerator<Block> {
  // The marks of pictures are never packed. To find those of one page, they would have to be decoded.
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const hasPictures = ['/Subtype/Image', '/Subtype /Image'].some((mark) => file.includes(mark));
  const pdf = await open(bytes);
  if (hasPictures) {
    yield '(Pictures beside more than a few lines of text are left out. To see them, draw the page with pdftoppm.)';
  }
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    const pieces = joinPieces(items.filter((item) => 'str' in item));
    const restored = rightToLeft.test(pieces) ? await restoreLigatures(pieces, page) : pieces;
    // Browsers write some Chinese and Japanese signs as the parts of signs that look the same.
    const signs = restored.replace(/[\u2E80-\u2FD5\uFE10-\uFE4F]/g, (sign) =>
      sign.normalize('NFKC'),
    );
    // The first line, too, can begin in a later column.
    const printed = signs.replace(/^\s*\n/, '').trimEnd();
    const annotations: Annotation[] = await page.getAnnotations();
    const added = annotations.map(showAnnotation).filter(Boolean);
    page.cleanup();
    const heading = `## Page ${number} of ${pdf.numPages}`;
    const text = [heading, printed || '(no text, only a picture)', ...added].join('\n');
    const isScan = !printed || (hasPictures && printed.replace(/\s/g, '').length < minTextLength);
    const isUnclear = printed.split(unknownLetter).length > maxUnknownLetters;
    const isSeen = isScan || isUnclear || annotations.some(isDrawn);
    yield isSeen ? { text, render: () => renderPage(pdf, number) } : text;
  }
}

const renderPage = (pdf: Pdf, number: number): Promise<Uint8Array> =>
  renderPageAsImage(pdf, number, {
    canvasImport: () => import('@napi-rs/canvas'),
    height: imageHeight,
    format: 'jpeg',
    quality: 0.85,
    maxCanvasPixels: maxImagePixels,
  });

/** What somebody has filled into a form or written onto a page is no part of the page's text. */
interface Annotation {
  subtype?: string;
  contentsObj?: { str?: string };
  fieldName?: string;
  /** The field's description. Many forms number their fields instead of naming them. */
  alternativeText?: string;
  fieldValue?: string | string[] | null;
  checkBox?: boolean;
  radioButton?: boolean;
  exportValue?: string;
  buttonValue?: string;
  fieldType?: string;
  hasAppearance?: boolean;
}

/** Only its drawing tells who has signed, or what a stamp says. */
const isDrawn = ({ subtype = '', fieldType, hasAppearance }: Annotation): boolean =>
  Boolean(hasAppearance) && (fieldType === 'Sig' || ['Stamp', 'Ink'].includes(subtype));

function showAnnotation(annotation: Annotation): string {
  const { contentsObj, fieldName, alternativeText, fieldValue } = annotation;
  // The window of a note repeats its text, and a link's describes where it leads.
  if (annotation.subtype === 'Popup' || annotation.subtype === 'Link') return '';
  if (!fieldName) return contentsObj?.str ? `[note] ${contentsObj.str}` : '';
  let value = [fieldValue ?? []].flat().join(', ');
  if (annotation.checkBox) value = value === annotation.exportValue ? 'ticked' : 'not ticked';
  if (annotation.radioButton && value !== annotation.buttonValue) value = '';
  return value && `[field] ${alternativeText || fieldName}: ${value}`;
}

interface Piece {
  str: string;
  /** Begins with the direction of the line, and ends with the place where the piece begins. */
  transform: number[];
  width: number;
  height: number;
  hasEOL: boolean;
}

/** More than the signs of a printed line. */
const maxLineLength = 500;

/** Each cell stands below its heading: only that tells money paid from money received. */
function joinPieces(pieces: Piece[]): string {
  let letterHeight = 0;
  let text = '';
  let cell: Piece[] = [];
  const words = pieces.map(({ str }) => str).join('');
  const isFromRight = rightToLeft.test(words) && isMostlyRightToLeft(words);
  const startOf = (piece: Piece) => (isFromRight ? -rightOf(piece) : leftOf(piece));
  const printed = pieces.filter(({ str }) => str.trim());
  /** By direction: a form's number can stand upright along the page's edge. */
  const margins = new Map<number, number>();
  for (const piece of printed) {
    const margin = margins.get(directionOf(piece)) ?? Infinity;
    margins.set(directionOf(piece), Math.min(margin, startOf(piece)));
  }
  const heights = printed.map(({ height }) => height).toSorted((a, b) => a - b);
  // So narrow that no text reaches into the columns after its own.
  const narrowest = printed.reduce((least, { str, width, height }) => {
    return str.length < 10 || !height ? least : Math.min(least, width / str.length / height);
  }, 0.5);
  const letterWidth = (heights[heights.length >> 1] ?? 0) * Math.max(narrowest, 0.3);
  const goTo = (start: number, margin: number) => {
    const column = Math.min(Math.round((start - margin) / letterWidth), maxLineLength);
    const lineLength = text.length - text.lastIndexOf('\n') - 1;
    text += ' '.repeat(Math.max(column - lineLength, lineLength && 2) || 0);
  };
  let isPlaced = false;
  const endCell = (mark: string) => {
    const shown = cell.filter(({ str }) => str.trim());
    if (shown[0] && !isPlaced) {
      const start = shown.reduce((least, piece) => Math.min(least, startOf(piece)), Infinity);
      goTo(start, margins.get(directionOf(shown[0])) ?? 0);
    }
    text += joinCell(cell, letterHeight, isFromRight) + mark;
    isPlaced = mark === '\t';
    cell = [];
  };
  let nextPrinted = 0;
  for (const piece of pieces) {
    letterHeight = piece.height || letterHeight;
    // The reader names only gaps to the right. Right-to-left columns go on to the left. So do the words of
    // a line, but no parts of a number.
    const last = cell.findLast(({ str }) => str.trim());
    const areWords = last && rightToLeft.test(last.str + piece.str);
    const minGap = areWords ? letterHeight : letterHeight / 5;
    const isNewColumn = last && piece.str.trim() && leftOf(last) - rightOf(piece) > minGap;
    if (isNewColumn) endCell(isFromRight ? '' : '\t');
    // A gap wider than the letters are high separates the columns of a table.
    if (piece.str === ' ' && piece.width > letterHeight) endCell('');
    else cell.push(piece);
    if (piece === printed[nextPrinted]) nextPrinted++;
    if (piece.hasEOL && !isAbove(printed[nextPrinted - 1], printed[nextPrinted])) endCell('\n');
  }
  endCell('');
  return text;
}

/** In vertical writing, each sign is a line of its own for the reader. */
function isAbove(piece: Piece | undefined, next: Piece | undefined): boolean {
  if (!piece || !next || piece.str.length > 1 || next.str.length > 1) return false;
  const isWide = piece.width > piece.height * 0.9;
  const [down = 0, aside = 0] = [5, 4].map(
    (at) => (piece.transform[at] ?? 0) - (next.transform[at] ?? 0),
  );
  return isWide && Math.abs(aside) < 1 && down > 0 && down < piece.height * 1.5;
}

const directionOf = ({ transform: [a = 1, b = 0] }: Piece): number => Math.round(Math.atan2(b, a));

/** Along the line, which can be turned as on a page in landscape. */
function leftOf({ transform: [a = 1, b = 0, , , x = 0, y = 0] }: Piece): number {
  return (x * a + y * b) / (Math.hypot(a, b) || 1);
}
const rightOf = (piece: Piece): number => leftOf(piece) + piece.width;
/** Letters may reach over their neighbours. */
const middleOf = (piece: Piece): number => leftOf(piece) + piece.width / 2;

/** Some programs, such as browsers, draw right-to-left text from the left, letter by letter. */
function joinCell(pieces: Piece[], letterHeight: number, isPageFromRight: boolean): string {
  const text = pieces.map(({ str }) => str).join('');
  if (!rightToLeft.test(text)) return text;
  const fromLeft: string[] = [];
  let end = Infinity;
  for (const piece of joinMarks(pieces).toSorted((a, b) => middleOf(a) - middleOf(b))) {
    if (leftOf(piece) - end > letterHeight / 5) fromLeft.push(' ');
    fromLeft.push(piece.str);
    end = rightOf(piece);
  }
  return toReadingOrder(fromLeft, isPageFromRight);
}

/** A vowel mark is drawn before its letter. The reader takes the steps to it and back for spaces. */
function joinMarks(pieces: Piece[]): Piece[] {
  const joined: Piece[] = [];
  let marks = '';
  for (const piece of pieces) {
    if (piece.width === 0 && /^\p{M}+$/u.test(piece.str)) {
      if (joined.at(-1)?.str === ' ') joined.pop();
      marks += piece.str;
    } else if (!marks || piece.str.trim()) {
      joined.push(marks ? { ...piece, str: piece.str + marks } : piece);
      marks = '';
    }
  }
  return joined;
}

/**
 * The reader turns right-to-left words round by their letters. Where one glyph stands for several, as
 * for the last two of "علا", these come out in the wrong order.
 */
async function restoreLigatures(text: string, page: Page): Promise<string> {
  const { OPS } = await getResolvedPDFJS();
  const { fnArray, argsArray } = await page.getOperatorList();
  const words = new Map<string, string>();
  for (const [at, operation] of fnArray.entries()) {
    if (operation !== OPS.showText) continue;
    // Numbers between the glyphs move them.
    const glyphs: (number | { unicode: string })[] = argsArray[at][0];
    const shown = glyphs.map((glyph) => (typeof glyph === 'number' ? '' : glyph.unicode));
    for (const word of shown.join('\0').split(/\s/)) {
      const read = Array.from(word.replaceAll('\0', '')).reverse().join('');
      const meant = word.split('\0').reverse().join('');
      // Another word of the page may really be spelt like that.
      words.set(read, (words.get(read) ?? meant) === meant ? meant : read);
    }
  }
  return text.replace(/\S+/g, (word) => (rightToLeft.test(word) && words.get(word)) || word);
}

async function open(bytes: Uint8Array) {
  try {
    return await getDocumentProxy(bytes, {
      cMapUrl: `${fileURLToPath(encodings)}/`,
      useSystemFonts: true,
      verbosity: 0,
    });
  } catch (error) {
    if ((error as Error).name === 'PasswordException') {
      throw new Error('it is protected by a password');
    }
    throw new Error(`it is damaged or no PDF file (${messageOf(error)})`);
  }
}
