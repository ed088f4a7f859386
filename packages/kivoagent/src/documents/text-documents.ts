// The text of Word and PowerPoint files, whose paragraphs and tables have the same tags.
import { asBullet, createListNumbers, type ListPlace } from './list-numbers.ts';
import type { OfficeFile } from './office-file.ts';
import { parseXml } from './xml.ts';

export function* readWord(file: OfficeFile): Generator<string> {
  const main = file.findMain(/^word\/document\d*\.xml$/);
  const styles = readStyles(file.read('word/styles.xml'));
  yield* readParagraphs(file.read(main), styles, createListNumbers(file));
  for (const name of new Set(file.linksOf(main).values())) {
    const [, title] = /\/(header|footer|footnotes|endnotes|comments)\d*\.xml$/.exec(name) ?? [];
    const lines = title ? readParagraphs(file.read(name)) : [];
    if (lines.length > 0) yield `## In the ${title}\n${lines.join('\n')}`;
  }
}

export function* readSlides(file: OfficeFile): Generator<string> {
  const main = file.findMain(/^ppt\/presentation\.xml$/);
  const links = file.linksOf(main);
  const slides: string[] = [];
  parseXml(file.read(main), {
    open(tag, attributes) {
      if (tag === 'sldId') slides.push(links.get(attributes['r:id'] ?? '') ?? '');
    },
  });
  for (const [index, slide] of slides.entries()) {
    const xml = file.read(slide);
    const mark = /<p:sld [^>]*\bshow="(0|false)"/.test(xml) ? ' (hidden)' : '';
    yield `## Slide ${index + 1} of ${slides.length}${mark}`;
    yield* readParagraphs(xml);
    const notes = [...file.linksOf(slide).values()].find((name) => name.includes('/notesSlides/'));
    const lines = notes ? readParagraphs(file.read(notes)) : [];
    if (lines.length > 0) yield `Notes: ${lines.join('\n')}`;
  }
}

interface ParagraphStyle {
  /** 0 for all that are no headings. */
  headingLevel: number;
  place: ListPlace;
}

/** Of a paragraph in no list. */
const noPlace: ListPlace = { list: '0', level: 0 };

function readStyles(xml: string): Map<string, ParagraphStyle> {
  const styles = new Map<string, ParagraphStyle>();
  let style: ParagraphStyle = { headingLevel: 0, place: noPlace };
  parseXml(xml, {
    open(tag, attributes) {
      if (tag === 'style') {
        style = { headingLevel: 0, place: noPlace };
        styles.set(attributes['w:styleId'] ?? '', style);
      }
      if (tag === 'basedOn') style.place = styles.get(attributes['w:val'] ?? '')?.place ?? noPlace;
      style.place = changePlace(style.place, tag, attributes['w:val']);
      // Style ids differ between languages, their names do not.
      const name = tag === 'name' ? attributes['w:val'] : undefined;
      const level = name && /^(?:title|heading ([1-6]))$/i.exec(name);
      if (level) style.headingLevel = Number(level[1] ?? 1);
    },
  });
  return styles;
}

function changePlace(place: ListPlace, tag: string, value = '0'): ListPlace {
  if (tag === 'numId') return { ...place, list: value };
  return tag === 'ilvl' ? { ...place, level: Number(value) } : place;
}

/** Recorded changes that nobody has accepted or refused yet. */
const changes = new Map([
  ['ins', 'inserted'],
  ['del', 'deleted'],
  ['moveTo', 'moved here'],
  ['moveFrom', 'moved away'],
]);

/** The elements that hold text, with what separates their parts. */
const separators = new Map([
  ['p', ''],
  ['txbxContent', '\n'],
  ['tc', ' '],
  ['tr', ' | '],
  ['r', ''],
  ...Array.from(changes.keys(), (tag): [string, string] => [tag, '']),
]);

/** Word allows no more. */
const maxColumns = 63;

/** A note, or the place in the text that it belongs to. */
const noteTag = /^(footnote|endnote|comment)(Reference)?$/;

function readParagraphs(
  xml: string,
  styles = new Map<string, ParagraphStyle>(),
  countParagraph = asBullet,
): string[] {
  const lines: string[] = [];
  /** The parts of each open element, innermost last. */
  const open = [lines];
  const add = (part: string) => open.at(-1)?.push(part);
  /** Over how many columns each open table cell goes, innermost last. */
  const spans: number[] = [];
  let isText = false;
  let isStruckOut = false;
  let isTicked = false;
  let noteMark = '';
  let style: ParagraphStyle | undefined;
  let place = noPlace;
  parseXml(xml, {
    // Older programs show the fallback instead of the element beside it.
    skips: (tag, { type, 'w:type': noteType }) =>
      tag === 'Fallback' ||
      // What a paragraph or cell looked like before a change.
      tag.endsWith('PrChange') ||
      (tag === 'fld' && type === 'slidenum') ||
      // The line between the text and the notes.
      (noteTag.test(tag) && noteType !== undefined && noteType !== 'normal'),
    open(tag, attributes) {
      isText = tag === 't' || tag === 'delText';
      if (separators.has(tag)) open.push([]);
      if (tag === 'r') isStruckOut = false;
      const isOn = !/^(0|false|off)$/.test(attributes['w:val'] ?? '');
      if (/^d?strike$/.test(tag)) isStruckOut = isOn;
      // A box in a form: its state is `checked`, or else `default`, which comes first.
      if (tag === 'checkBox') isTicked = false;
      if (tag === 'default' || tag === 'checked') isTicked = isOn;
      // The font decides what the character looks like, such as a ticked box. In slides, the tag only names a font.
      if (tag === 'sym' && attributes['w:char'])
        add(`[${attributes['w:font']} ${attributes['w:char']}]`);
      if (tag === 'tc') spans.push(1);
      // Slides have an empty cell for each further column instead.
      if (tag === 'gridSpan')
        spans.splice(-1, 1, Math.min(Number(attributes['w:val']), maxColumns));
      const [, kind, isReference] = noteTag.exec(tag) ?? [];
      const author = attributes['w:author'];
      const mark = kind ? `[${kind} ${attributes['w:id']}]` : '';
      if (isReference) add(mark);
      else if (mark) noteMark = author ? `${mark} ${author}: ` : `${mark} `;
      if (tag === 'p' && noteMark) {
        add(noteMark);
        noteMark = '';
      }
      // Without a mark, a letter that is a scan would be empty, and one with photos would have none.
      if (tag === 'pic' || tag === 'imagedata') add('[picture]');
      if (tag === 'chart') add('[chart]');
      if (tag === 'br') add('\n');
      if (tag === 'noBreakHyphen') add('\u2011');
      // With a position it defines a tab stop.
      if (tag === 'tab' && !attributes['w:pos'] && !attributes.pos) add('\t');
      if (tag === 'pPr') {
        style = undefined;
        place = noPlace;
      }
      if (tag === 'pStyle') {
        style = styles.get(attributes['w:val'] ?? '');
        place = style?.place ?? noPlace;
      }
      place = changePlace(place, tag, attributes['w:val']);
    },
    text(piece) {
      if (isText) add(piece);
    },
    close(tag) {
      isText = false;
      if (tag === 'checkBox') add(isTicked ? '☒' : '☐');
      if (tag === 'pPr') {
        if (style?.headingLevel) add(`${'#'.repeat(style.headingLevel)} `);
        if (place.list !== noPlace.list) add(countParagraph(place));
      }
      const separator = separators.get(tag);
      if (separator === undefined) return;
      const text = open.pop()?.join(separator) ?? '';
      const change = changes.get(tag);
      if (change) {
        if (text) add(`[${change}: ${text}]`);
      } else if (tag === 'r') {
        add(isStruckOut && text.trim() ? `[struck out: ${text}]` : text);
        isStruckOut = false;
      } else if (tag === 'tc') {
        add(text.replace(/\s+/g, ' ').trim());
        for (let column = spans.pop() ?? 1; column > 1; column--) add('');
      }
      // A text box stands in the middle of a paragraph.
      else add(tag === 'txbxContent' ? `\n${text}\n` : text.replace(/^\n+|(?<!\n)\n+$/g, ''));
    },
  });
  return lines.filter((line) => line.trim() !== '');
}
