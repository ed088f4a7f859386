import type { OfficeFile } from './office-file.ts';
import { type Attributes, parseXml } from './xml.ts';

const maxColumns = 16_384;

/** What the cells of a workbook refer to. */
interface Workbook {
  texts: string[];
  /** Whether a cell style shows a number as a date. */
  dateStyles: boolean[];
  /** Days are counted from 1900 or, in files from old Macs, from 1904. */
  startsIn1904: boolean;
}

export function* readSheets(file: OfficeFile): Generator<string> {
  const main = file.findMain(/^xl\/workbook\d*\.xml$/);
  const links = file.linksOf(main);
  const sheets: Attributes[] = [];
  const workbook: Workbook = {
    texts: readTexts(file.read('xl/sharedStrings.xml')),
    dateStyles: readDateStyles(file.read('xl/styles.xml')),
    startsIn1904: false,
  };
  parseXml(file.read(main), {
    open(tag, attributes) {
      if (tag === 'sheet') sheets.push(attributes);
      if (tag === 'workbookPr')
        workbook.startsIn1904 = /^(1|true)$/.test(attributes.date1904 ?? '');
    },
  });
  for (const { name, 'r:id': id = '' } of sheets) {
    yield `## Sheet ${name}`;
    yield* readRows(file.read(links.get(id) ?? ''), workbook);
  }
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

function readDateStyles(xml: string): boolean[] {
  const formats = new Map<string, string>();
  const styles: boolean[] = [];
  let isCellStyle = false;
  parseXml(xml, {
    open(tag, { numFmtId = '', formatCode = '' }) {
      if (tag === 'numFmt') formats.set(numFmtId, formatCode);
      if (tag === 'cellXfs') isCellStyle = true;
      if (tag === 'xf' && isCellStyle) styles.push(isDateFormat(numFmtId, formats.get(numFmtId)));
    },
    close(tag) {
      if (tag === 'cellXfs') isCellStyle = false;
    },
  });
  return styles;
}

function isDateFormat(id: string, code: string | undefined): boolean {
  // The built-in formats have no code in the file.
  if (code === undefined) return /^(1[4-9]|2[0-2]|2[7-9]|3[0-6]|45|47|5[0-8])$/.test(id);
  const isDuration = /\[[hms]+\]/i.test(code);
  return !isDuration && /[ymdhs]/i.test(code.replace(/"[^"]*"|\[[^\]]*(?:\]|$)|\\./g, ''));
}

/** Each with its number, since empty rows are left out. */
function readRows(xml: string, workbook: Workbook): string[] {
  const rows: string[] = [];
  let rowNumber = 0;
  let cells: string[] = [];
  let cell: Attributes = {};
  let value = '';
  let formula = '';
  let openTag = '';
  parseXml(xml, {
    skips: isPronunciation,
    open(tag, attributes) {
      openTag = tag;
      if (tag === 'row') {
        rowNumber = Number(attributes.r) || rowNumber + 1;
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
        cells.push(formula ? `${shown} (=${formula})`.trim() : shown);
      }
      if (tag === 'row' && cells.some(Boolean)) rows.push(`${rowNumber}: ${cells.join(' | ')}`);
    },
  });
  return rows;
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
  if (type !== 'n' || value === '' || !book.dateStyles[Number(style)]) return value;
  const days = Number(value);
  const daysBefore1970 = book.startsIn1904 ? 24_107 : 25_569;
  const moment = new Date(Math.round((days - daysBefore1970) * 86_400) * 1000);
  if (Number.isNaN(moment.getTime())) return value;
  const [date = '', time = ''] = moment.toISOString().split('T');
  if (days % 1 === 0) return date;
  return days < 1 ? time.slice(0, 5) : `${date} ${time.slice(0, 5)}`;
}
