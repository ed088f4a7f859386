// The numbers before the paragraphs of texts. The files have only the rules by which an Office program counts.
import type { OfficeFile } from './office-file.ts';
import { type Attributes, parseXml } from './xml.ts';

/** A place in a list, from the tags `numId` and `ilvl`. */
export interface ListPlace {
  list: string;
  level: number;
}

/** Returns what stands before the next paragraph at this place. */
export type CountParagraph = (place: ListPlace) => string;

export const asBullet: CountParagraph = () => '- ';

interface Level {
  start: number;
  format: string;
  /** Such as "%1.%2", with the numbers of the levels. */
  text: string;
  /** Shows the numbers of all levels in digits, as in "Section 1.2" below "Article I". */
  isLegal: boolean;
}

interface List {
  /** Lists of one kind go on counting where the other has ended. */
  kind: string;
  restartsAt: Map<number, number>;
}

export function createListNumbers(file: OfficeFile): CountParagraph {
  const { kinds, lists } = readLists(file.read('word/numbering.xml'));
  const countsOf = new Map<string, number[]>();
  return ({ list: id, level }) => {
    const list = lists.get(id);
    if (!list) return '- ';
    const counts = countsOf.get(list.kind) ?? [];
    countsOf.set(list.kind, counts);
    const restart = list.restartsAt.get(level);
    list.restartsAt.delete(level);
    return countOne(kinds.get(list.kind), counts, level, restart);
  };
}

function countOne(levels: Level[] = [], counts: number[], level: number, restart?: number): string {
  const rules = levels[level];
  if (!rules) return '- ';
  counts[level] = restart ?? (counts[level] ?? rules.start - 1) + 1;
  counts.length = level + 1;
  // It counts too: the numbers below it begin again.
  if (rules.format === 'bullet') return '- ';
  const shown = rules.text.replace(/%([1-9])/g, (_mark, number: string) => {
    const at = Number(number) - 1;
    const format = rules.isLegal && at !== level ? 'decimal' : levels[at]?.format;
    return showNumber(counts[at] ?? levels[at]?.start ?? 1, format);
  });
  return shown && `${shown} `;
}

const openFormats: Record<string, string> = {
  a: 'lowerLetter',
  A: 'upperLetter',
  i: 'lowerRoman',
  I: 'upperRoman',
};

/** The name of the rules for headings. */
const headingKind = 'Outline';

/** Of an OpenDocument text. It takes the tags as they come: the rules stand before the text. */
export class OpenListNumbers {
  readonly #kinds = new Map<string, Level[]>();
  readonly #countsOf = new Map<string, number[]>();
  #levels: Level[] = [];
  /** The kinds of the open lists, innermost last. */
  readonly #lists: string[] = [];
  #restart: number | undefined;

  open(tag: string, attributes: Attributes) {
    if (tag === 'list-style' || tag === 'outline-style') {
      this.#levels = [];
      this.#kinds.set(attributes['style:name'] ?? '', this.#levels);
    }
    if (/^(list|outline)-level-style/.test(tag)) this.#levels.push(readOpenLevel(tag, attributes));
    if (tag === 'list') {
      const kind = attributes['text:style-name'] ?? this.#lists.at(-1) ?? '';
      const goesOn = attributes['text:continue-numbering'] ?? attributes['text:continue-list'];
      // A list in another one goes on by itself, until an entry of the outer one is counted.
      if (this.#lists.length === 0 && (goesOn ?? 'false') === 'false') this.#countsOf.delete(kind);
      this.#lists.push(kind);
    }
    if (tag === 'list-item') {
      const start = attributes['text:start-value'];
      this.#restart = start === undefined ? undefined : readStart(start);
    }
  }

  close(tag: string) {
    if (tag === 'list') this.#lists.pop();
  }

  /** Returns what stands before the first paragraph of an entry. */
  countEntry(): string {
    const [outermost = ''] = this.#lists;
    const levels = this.#kinds.get(this.#lists.at(-1) ?? '');
    return countOne(levels, this.#readCounts(outermost), this.#lists.length - 1, this.#restart);
  }

  /** Returns what stands before a heading that is in no list. */
  countHeading(attributes: Attributes): string {
    const levels = this.#kinds.get(headingKind);
    const level = (Number(attributes['text:outline-level']) || 1) - 1;
    if (!levels?.[level] || attributes['text:is-list-header'] === 'true') return '';
    return countOne(levels, this.#readCounts(headingKind), level);
  }

  #readCounts(kind: string): number[] {
    const counts = this.#countsOf.get(kind) ?? [];
    this.#countsOf.set(kind, counts);
    return counts;
  }
}

function readOpenLevel(tag: string, attributes: Attributes): Level {
  const level = Math.min(Number(attributes['text:level']) || 1, 9);
  const format = attributes['style:num-format'] ?? '';
  const shown = format ? Math.min(Number(attributes['text:display-levels']) || 1, level) : 0;
  const numbers = Array.from({ length: shown }, (_, index) => `%${level - shown + 1 + index}`);
  const { 'style:num-prefix': prefix = '', 'style:num-suffix': suffix = '' } = attributes;
  return {
    start: readStart(attributes['text:start-value'] ?? '1'),
    format: /bullet|image/.test(tag) ? 'bullet' : (openFormats[format] ?? 'decimal'),
    text: `${prefix}${numbers.join('.')}${suffix}`,
    isLegal: false,
  };
}

/** Word allows no others. A greater one would be a text of gigabytes in letters. */
const readStart = (value: string) => Math.min(Math.max(0, Number(value) || 0), 32_767);

function readLists(xml: string) {
  const kinds = new Map<string, Level[]>();
  const lists = new Map<string, List>();
  /** The levels of each list style, and the kinds of lists that take theirs from one. */
  const styles = new Map<string, Level[]>();
  const styledKinds = new Map<string, string>();
  let kind = '';
  let levels: Level[] = [];
  let list: List = { kind: '', restartsAt: new Map() };
  let restarted = 0;
  parseXml(xml, {
    open(tag, attributes) {
      const value = attributes['w:val'] ?? '';
      const level = levels.at(-1);
      if (tag === 'abstractNum') {
        levels = [];
        kind = attributes['w:abstractNumId'] ?? '';
        kinds.set(kind, levels);
      }
      if (tag === 'styleLink') styles.set(value, levels);
      if (tag === 'numStyleLink') styledKinds.set(kind, value);
      if (tag === 'lvl') {
        levels.push({ start: 1, format: 'decimal', text: '', isLegal: false });
      }
      if (tag === 'start' && level) level.start = readStart(value);
      if (tag === 'numFmt' && level) level.format = value;
      if (tag === 'lvlText' && level) level.text = value;
      if (tag === 'isLgl' && level) level.isLegal = true;
      if (tag === 'num') {
        // What follows can change single levels for one list, which is rare.
        levels = [];
        list = { kind: '', restartsAt: new Map() };
        lists.set(attributes['w:numId'] ?? '', list);
      }
      if (tag === 'abstractNumId') list.kind = value;
      if (tag === 'lvlOverride') restarted = Number(attributes['w:ilvl']);
      if (tag === 'startOverride') list.restartsAt.set(restarted, readStart(value));
    },
  });
  for (const [styled, style] of styledKinds) kinds.set(styled, styles.get(style) ?? []);
  return { kinds, lists };
}

const romanDigits: [number, string][] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
];

function showNumber(number: number, format = 'decimal'): string {
  if (format.startsWith('upper')) {
    return showNumber(number, format.replace('upper', 'lower')).toUpperCase();
  }
  // After "z" comes "aa".
  if (format === 'lowerLetter') {
    const letter = String.fromCharCode(97 + ((number - 1) % 26));
    return letter.repeat(Math.ceil(number / 26));
  }
  if (format === 'decimalZero') return String(number).padStart(2, '0');
  if (format !== 'lowerRoman') return String(number);
  let rest = number;
  return romanDigits.reduce((shown, [value, digit]) => {
    const times = Math.floor(rest / value);
    rest -= times * value;
    return shown + digit.repeat(times);
  }, '');
}
