// The text of OpenDocument files (.odt, .ods, .odp), which all have the same tags.
import { OpenListNumbers } from './list-numbers.ts';
import type { OfficeFile } from './office-file.ts';
import { nameHiddenColumns } from './spreadsheet.ts';
import { type Attributes, parseXml } from './xml.ts';

const maxColumns = 16_384;

export const isOpenDocument = (file: OfficeFile): boolean => file.read('content.xml') !== '';

export function* readOpenDocument(file: OfficeFile): Generator<string> {
  if (file.read('META-INF/manifest.xml').includes('encryption-data')) {
    throw new Error('it is protected by a password');
  }
  const content = file.read('content.xml');
  const listNumbers = new OpenListNumbers();
  // Of the other kinds, these are the placeholders of the template.
  const isText = content.includes('<office:text');
  const lines = isText ? readLines(file.read('styles.xml'), listNumbers) : [];
  yield* readLines(content, listNumbers);
  if (lines.length > 0) yield `## In the header and footer\n${lines.join('\n')}`;
}

const joinCell = (parts: string[]) => parts.join(' ').replace(/\s+/g, ' ').trim();

/** The elements that hold text, and what becomes of it. */
const holders: Record<string, (parts: string[], attributes: Attributes) => string> = {
  p: (parts) => parts.join(''),
  span: (parts) => parts.join(''),
  h: (parts, { 'text:outline-level': level }) =>
    `${'#'.repeat(Math.min(Number(level) || 1, 6))} ${parts.join('')}`,
  'text-box': (parts) => `\n${parts.join('\n')}\n`,
  notes: (parts) => (parts.join('').trim() ? `Notes: ${parts.join('').trim()}` : ''),
  note: (parts) => ` [note: ${parts.join(' ')}]`,
  annotation: (parts) => ` [comment: ${parts.join(' ')}]`,
  deletion: (parts) => `[deleted: ${parts.join(' ')}]`,
  'table-cell': joinCell,
  // It lies under a merged cell, and keeps the cells after it in their columns.
  'covered-table-cell': joinCell,
  'table-row': (parts) => parts.join(' | '),
};

const countOf = (attributes: Attributes, what: string, most = maxColumns) =>
  Math.min(Number(attributes[what]) || 1, most);

/** Of a row or column, as by a filter. */
const isHidden = (attributes: Attributes) =>
  /^(collapse|filter)$/.test(attributes['table:visibility'] ?? '');

function readLines(xml: string, listNumbers: OpenListNumbers): string[] {
  const lines: string[] = [];
  /** The parts of each open element, innermost last, and the empty cells after them in a row. */
  const open: { tag: string; attributes: Attributes; parts: string[]; emptyCells: number }[] = [
    { tag: '', attributes: {}, parts: lines, emptyCells: 0 },
  ];
  const add = (...parts: string[]) => open.at(-1)?.parts.push(...parts);
  let isSheet = false;
  let rowNumber = 0;
  let columnNumber = 0;
  let slideNumber = 0;
  let isNewItem = false;
  let isPictureNew = true;
  /** What begins where a recorded change stands in the text. The changes are listed before it. */
  const changes = new Map<string, string>();
  let changeId = '';
  let styleName = '';
  const strikingOut = new Set<string>();
  /** Of sheets and slides. */
  const hiding = new Set<string>();
  const markOf = (style = '') => (hiding.has(style) ? ' (hidden)' : '');
  parseXml(xml, {
    // A table's former values.
    skips: (tag) => tag === 'tracked-changes' && isSheet,
    open(tag, attributes) {
      listNumbers.open(tag, attributes);
      if (tag === 'changed-region') changeId = attributes['text:id'] ?? attributes['xml:id'] ?? '';
      if (tag === 'insertion') changes.set(changeId, '[inserted: ');
      const change = changes.get(attributes['text:change-id'] ?? '');
      if (change) add(tag === 'change-end' ? ']' : change);
      if (tag === 'style') styleName = attributes['style:name'] ?? '';
      if (/^(?!none)./.test(attributes['style:text-line-through-style'] ?? '')) {
        strikingOut.add(styleName);
      }
      if (attributes['table:display'] === 'false') hiding.add(styleName);
      if (attributes['presentation:visibility'] === 'hidden') hiding.add(styleName);
      if (tag === 'spreadsheet') isSheet = true;
      if (tag === 'table' && isSheet) {
        add(`## Sheet ${attributes['table:name']}${markOf(attributes['table:style-name'])}`);
        rowNumber = columnNumber = 0;
      }
      if (tag === 'table-column' && isSheet) {
        const first = columnNumber + 1;
        columnNumber += countOf(attributes, 'table:number-columns-repeated');
        if (isHidden(attributes)) add(nameHiddenColumns(first, columnNumber));
      }
      if (tag === 'page') {
        add(`## Slide ${++slideNumber}${markOf(attributes['draw:style-name'])}`);
      }
      if (tag === 'list-item') isNewItem = true;
      if (tag === 's') add(' '.repeat(countOf(attributes, 'text:c', 100)));
      if (tag === 'tab') add('\t');
      if (tag === 'line-break') add('\n');
      if (tag === 'frame') isPictureNew = true;
      // Presentations also have one of each table.
      const isPicture = tag === 'image' && !attributes['xlink:href']?.includes('TablePreview');
      if (isPicture && isPictureNew && !isSheet) add('[picture]');
      // Others in the same frame show the same, for programs that cannot read the first.
      if (isPicture) isPictureNew = false;
      if (!Object.hasOwn(holders, tag)) return;
      open.push({ tag, attributes, parts: [], emptyCells: 0 });
      if (/^[ph]$/.test(tag) && isNewItem) add(listNumbers.countEntry());
      else if (tag === 'h') add(listNumbers.countHeading(attributes));
      isNewItem = false;
    },
    text(piece) {
      // Elsewhere stand the authors of comments, and the numbers of notes.
      if (/^([ph]|span)$/.test(open.at(-1)?.tag ?? '')) add(piece.replace(/\s+/g, ' '));
    },
    close(tag) {
      listNumbers.close(tag);
      if (tag !== open.at(-1)?.tag) return;
      const { attributes, parts } = open.pop() ?? { attributes: {} as Attributes, parts: [] };
      const text = holders[tag]?.(parts, attributes) ?? '';
      if (tag === 'deletion') return changes.set(changeId, text);
      // A whole paragraph has a style of its own instead of a span.
      if (text.trim() && strikingOut.has(attributes['text:style-name'] ?? '')) {
        return add(`[struck out: ${text}]`);
      }
      if (tag.endsWith('table-cell')) {
        const shown = isSheet ? showValue(text, attributes) : text;
        const count = countOf(attributes, 'table:number-columns-repeated');
        const row = open.at(-1);
        if (!row) return;
        // Thousands of empty cells end each row of a converted sheet.
        if (shown) row.parts.push(...Array(row.emptyCells).fill(''), ...Array(count).fill(shown));
        row.emptyCells = shown ? 0 : Math.min(row.emptyCells + count, maxColumns);
        return;
      }
      if (tag !== 'table-row' || !isSheet) return add(text);
      const first = rowNumber + 1;
      rowNumber += countOf(attributes, 'table:number-rows-repeated', Number.POSITIVE_INFINITY);
      const numbers = first === rowNumber ? first : `${first}-${rowNumber}`;
      if (text) add(`${numbers}${isHidden(attributes) ? ' (hidden)' : ''}: ${text}`);
    },
  });
  return lines
    .map((line) => line.replace(/^\n+|(?<!\n)\n+$/g, ''))
    .filter((line) => line.trim() !== '');
}

/** Numbers and dates as they are, and not as the cell's format or the user's country writes them. */
function showValue(text: string, attributes: Attributes): string {
  const { 'office:currency': currency = '' } = attributes;
  const number = attributes['office:value'] && `${attributes['office:value']} ${currency}`.trim();
  const value = attributes['office:date-value'] ?? number ?? text;
  const formula = attributes['table:formula']?.replace(/^\w+:=/, '');
  return formula ? `${value} (=${formula})` : value;
}
