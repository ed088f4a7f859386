// The text of Word and PowerPoint files, whose paragraphs and tables have the same tags.
import type { OfficeFile } from './office-file.ts';
import { parseXml } from './xml.ts';

export function* readWord(file: OfficeFile): Generator<string> {
  const main = file.findMain(/^word\/document\d*\.xml$/);
  yield* readParagraphs(file.read(main), readHeadingStyles(file.read('word/styles.xml')));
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
    yield `## Slide ${index + 1} of ${slides.length}`;
    yield* readParagraphs(file.read(slide));
    const notes = [...file.linksOf(slide).values()].find((name) => name.includes('/notesSlides/'));
    const lines = notes ? readParagraphs(file.read(notes)) : [];
    if (lines.length > 0) yield `Notes: ${lines.join('\n')}`;
  }
}

/** Style ids differ between languages, their names do not. */
function readHeadingStyles(xml: string): Map<string, number> {
  const levels = new Map<string, number>();
  let styleId = '';
  parseXml(xml, {
    open(tag, attributes) {
      if (tag === 'style') styleId = attributes['w:styleId'] ?? '';
      const name = tag === 'name' ? attributes['w:val'] : undefined;
      const level = name && /^(?:title|heading ([1-6]))$/i.exec(name);
      if (level) levels.set(styleId, Number(level[1] ?? 1));
    },
  });
  return levels;
}

/** The elements that hold text, with what separates their parts. */
const separators = new Map([
  ['p', ''],
  ['txbxContent', '\n'],
  ['tc', ' '],
  ['tr', ' | '],
]);

/** A note, or the place in the text that it belongs to. */
const noteTag = /^(footnote|endnote|comment)(Reference)?$/;

function readParagraphs(xml: string, headingLevels = new Map<string, number>()): string[] {
  const lines: string[] = [];
  /** The parts of each open element, innermost last. */
  const open = [lines];
  const add = (part: string) => open.at(-1)?.push(part);
  let isText = false;
  let noteMark = '';
  parseXml(xml, {
    // Older programs show the fallback instead of the element beside it.
    skips: (tag, { type, 'w:type': noteType }) =>
      tag === 'Fallback' ||
      (tag === 'fld' && type === 'slidenum') ||
      // The line between the text and the notes.
      (noteTag.test(tag) && noteType !== undefined && noteType !== 'normal'),
    open(tag, attributes) {
      isText = tag === 't';
      if (separators.has(tag)) open.push([]);
      const [, kind, isReference] = noteTag.exec(tag) ?? [];
      const mark = kind ? `[${kind} ${attributes['w:id']}]` : '';
      if (isReference) add(mark);
      else if (mark) noteMark = `${mark} `;
      if (tag === 'p' && noteMark) {
        add(noteMark);
        noteMark = '';
      }
      if (tag === 'br') add('\n');
      // With a position it defines a tab stop.
      if (tag === 'tab' && !attributes['w:pos'] && !attributes.pos) add('\t');
      if (tag === 'numPr' && open.at(-1)?.length === 0) add('- ');
      const level = tag === 'pStyle' && headingLevels.get(attributes['w:val'] ?? '');
      if (level) add(`${'#'.repeat(level)} `);
    },
    text(piece) {
      if (isText) add(piece);
    },
    close(tag) {
      isText = false;
      const separator = separators.get(tag);
      if (separator === undefined) return;
      const text = open.pop()?.join(separator) ?? '';
      if (tag === 'tc') add(text.replace(/\s+/g, ' ').trim());
      // A text box stands in the middle of a paragraph.
      else add(tag === 'txbxContent' ? `\n${text}\n` : text.replace(/^\n+|(?<!\n)\n+$/g, ''));
    },
  });
  return lines.filter((line) => line.trim() !== '');
}
