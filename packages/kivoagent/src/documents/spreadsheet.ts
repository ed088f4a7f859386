import type { OfficeFile } from './office-file.ts';
import { type Attributes, parseXml } from './xml.ts';

const maxColumns = 16_384;

type NumberStyle = 'number' | 'date' | 'duration';

interface CellStyle {
  shownAs: NumberStyle;
  /** Such as a currency, which often stands nowhere else. */
  unit: string;
  /** As of a postcode that begins with zeros. */
  minDigits: number;
  isStruckOut: boolean;
}

/** What the cells of a workbook refer to. */
interface Workbook {
  texts: string[];
  styles: CellStyle[];
  /** Days are counted from 1900 or, in files from old Macs, from 1904. */
  startsIn1904: boolean;
}

export function* readSheets(file: OfficeFile): Generator<string> {
  const main = file.findMain(/^xl\/workbook\d*\.xml$/);
  const links = file.linksOf(main);
  const sheets: Attributes[] = [];
  const workbook: Workbook = {
    texts: readTexts(file.read('xl/sharedStrings.xml')),
    styles: readStyles(file.read('xl/styles.xml')),
    startsIn1904: false,
  };
  parseXml(file.read(main), {
    open(tag, attributes) {
      if (tag === 'sheet') sheets.push(attributes);
      if (tag === 'workbookPr') workbook.startsIn1904 = isTrue(attributes.date1904);
    },
  });
  // The user doesn't see them, and may not mean them.
  const nameOf = ({ name, state = 'visible' }: Attributes) =>
    state === 'visible' ? name : `${name} (hidden)`;
  // A long first sheet would hide the others: a reply ends before them.
  if (sheets.length > 1) yield `Sheets: ${sheets.map(nameOf).join(', ')}`;
  for (const attributes of sheets) {
    const sheet = links.get(attributes['r:id'] ?? '') ?? '';
    yield `## Sheet ${nameOf(attributes)}`;
    for (const linked of file.linksOf(sheet).values()) {
      if (/\/comments\d*\.xml$/.test(linked)) yield* readComments(file.read(linked));
      if (/\/drawing\d*\.xml$/.test(linked)) yield* readDrawing(file.read(linked));
    }
    yield* readRows(file.read(sheet), workbook);
  }
}

const isTrue = (value = '') => /^(1|true)$/.test(value);

/** Each with its cell, which can be empty. */
function readComments(xml: string): string[] {
  const comments: string[] = [];
  let text = '';
  let isText = false;
  parseXml(xml, {
    skips: isPronunciation,
    open(tag, { ref }) {
      isText = tag === 't';
      if (tag === 'comment') text = `[comment on ${ref}] `;
    },
    text(piece) {
      if (isText) text += piece;
    },
    close(tag) {
      isText = false;
      if (tag === 'comment') comments.push(text.replace(/\s+/g, ' ').trim());
    },
  });
  return comments;
}

/** What lies on the cells. */
function readDrawing(xml: string): string[] {
  const shown: string[] = [];
  let text = '';
  parseXml(xml, {
    open(tag) {
      if (tag === 'sp') text = '';
      if (tag === 'p') text += ' ';
      if (tag === 'pic') shown.push('[picture]');
    },
    text(piece) {
      text += piece;
    },
    close(tag) {
      if (tag === 'sp' && text.trim()) shown.push(`[text box] ${text.replace(/\s+/g, ' ').trim()}`);
    },
  });
  return shown;
}

/** Pronunciation guides repeat a text in another script. */
const isPronunciation = (tag: string) => tag === 'rPh';

function readTexts(xml: string): string[] {
  const texts: string[] = [];
  let text = '';
  parseXml(xml, {
    skips: isPronunciation,
    open(tag) {
      if (tag === 'si') text = '';
    },
    text(piece) {
      text += piece;
    },
    close(tag) {
      if (tag === 'si') texts.push(text);
    },
  });
  return texts;
}

function readStyles(xml: string): CellStyle[] {
  const formats = new Map<string, string>();
  const styles: CellStyle[] = [];
  let fontCount = 0;
  const strikingOut = new Set<number>();
  let isCellStyle = false;
  parseXml(xml, {
    open(tag, { numFmtId = '', formatCode = '', fontId, val = '1' }) {
      if (tag === 'numFmt') formats.set(numFmtId, formatCode);
      if (tag === 'cellXfs') isCellStyle = true;
      if (tag === 'font') fontCount++;
      if (tag === 'strike' && isTrue(val)) strikingOut.add(fontCount - 1);
      if (tag !== 'xf' || !isCellStyle) return;
      const code = formats.get(numFmtId);
      // The others are for negative numbers and zero.
      const [format = ''] = code?.replace(/\[\$-[^\]]*(?:\]|$)/g, '').split(';') ?? [];
      styles.push({
        shownAs: styleOf(numFmtId, code),
        unit: unitOf(format),
        minDigits: /^0+$/.test(format) ? format.length : 0,
        isStruckOut: strikingOut.has(Number(fontId)),
      });
    },
    close(tag) {
      if (tag === 'cellXfs') isCellStyle = false;
    },
  });
  return styles;
}

function unitOf(format: string): string {
  // It may be that of thousands, as in `0.0,"k"`.
  if (/,(?![#0?])/.test(format)) return '';
  const [, sign, text, symbol] = /\[\$([^\]-]+)|"([^"]+)"|(\p{Sc})/u.exec(format) ?? [];
  const unit = sign ?? text ?? symbol ?? '';
  return /[\p{L}\p{Sc}]/u.test(unit) ? unit.trim() : '';
}

function styleOf(id: string, code: string | undefined): NumberStyle {
  // The built-in formats have no code in the file.
  const isDuration = code === undefined ? id === '46' : /\[[hms]+\]/i.test(code);
  if (isDuration) return 'duration';
  const isDate =
    code === undefined
      ? /^(1[4-9]|2[0-2]|2[7-9]|3[0-6]|45|47|5[0-8])$/.test(id)
      : /[ymdhs]/i.test(code.replace(/"[^"]*"|\[[^\]]*(?:\]|$)|\\./g, ''));
  return isDate ? 'date' : 'number';
}

/** Each with its number, since empty rows are left out. Filters hide rows too. */
function readRows(xml: string, workbook: Workbook): string[] {
  const rows: string[] = [];
  let rowNumber = 0;
  let isHidden = false;
  let cells: string[] = [];
  let cell: Attributes = {};
  let value = '';
  let formula = '';
  let openTag = '';
  parseXml(xml, {
    skips: isPronunciation,
    open(tag, attributes) {
      openTag = tag;
      if (tag === 'col' && isTrue(attributes.hidden)) {
        const { min = 1, max = min } = attributes;
        rows.push(nameHiddenColumns(Number(min), Number(max)));
      }
      if (tag === 'row') {
        rowNumber = Number(attributes.r) || rowNumber + 1;
        isHidden = isTrue(attributes.hidden);
        cells = [];
      }
      if (tag !== 'c') return;
      cell = attributes;
      value = '';
      formula = '';
      // Empty cells are left out of the file.
      const column = columnOf(attributes.r);
      while (cells.length < column) cells.push('');
    },
    text(piece) {
      if (openTag === 'v' || openTag === 't') value += piece;
      if (openTag === 'f') formula += piece;
    },
    close(tag) {
      openTag = '';
      if (tag === 'c') {
        const shown = showValue(value, cell, workbook).replace(/\s+/g, ' ').trim();
        const isStruckOut = shown && workbook.styles[Number(cell.s)]?.isStruckOut;
        const marked = isStruckOut ? `[struck out: ${shown}]` : shown;
        cells.push(formula ? `${marked} (=${formula})`.trim() : marked);
      }
      if (tag === 'row' && cells.some(Boolean)) {
        rows.push(`${rowNumber}${isHidden ? ' (hidden)' : ''}: ${cells.join(' | ')}`);
      }
    },
  });
  return rows;
}

/** Such as "C" or "C-AB", from 1. */
export function nameHiddenColumns(min: number, max: number): string {
  const nameOf = (column: number): string =>
    column > 26
      ? nameOf(Math.floor((column - 1) / 26)) + nameOf(((column - 1) % 26) + 1)
      : String.fromCharCode(64 + column);
  const [first, last] = [min, max].map((column) => nameOf(Math.min(column, maxColumns)));
  return `(hidden columns: ${first === last ? first : `${first}-${last}`})`;
}

/** The column of a cell such as "AB12", from 0. */
function columnOf(reference = ''): number {
  const letters = /^[A-Z]{1,3}/.exec(reference)?.[0] ?? '';
  const number = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
  return Math.min(number, maxColumns) - 1;
}

function showValue(value: string, { t: type = 'n', s: style = '0' }: Attributes, book: Workbook) {
  if (type === 's') return book.texts[Number(value)] ?? '';
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
  const { shownAs = 'number', unit = '', minDigits = 0 } = book.styles[Number(style)] ?? {};
  const days = Number(value);
  if (type !== 'n' || value === '' || Number.isNaN(days)) return value;
  if (shownAs === 'number') return `${value.padStart(minDigits, '0')} ${unit}`;
  if (shownAs === 'duration') return showDuration(days);
  const daysBefore1970 = book.startsIn1904 ? 24_107 : 25_569;
  const moment = new Date(Math.round((days - daysBefore1970) * 86_400) * 1000);
  if (Number.isNaN(moment.getTime())) return value;
  const [date = '', time = ''] = moment.toISOString().split('T');
  if (days % 1 === 0) return date;
  const clock = withoutZeroSeconds(time.slice(0, 8));
  return days < 1 ? clock : `${date} ${clock}`;
}

/** In hours, which may be more than a day's. */
function showDuration(days: number): string {
  const seconds = Math.round(Math.abs(days) * 86_400);
  const twoDigits = (value: number) => String(Math.floor(value)).padStart(2, '0');
  const parts = [seconds / 3600, (seconds % 3600) / 60, seconds % 60].map(twoDigits);
  return `${days < 0 ? '-' : ''}${withoutZeroSeconds(parts.join(':'))}`;
}

const withoutZeroSeconds = (time: string) => time.replace(/(:\d\d):00$/, '$1');
