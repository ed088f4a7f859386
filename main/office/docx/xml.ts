// Locates text in WordprocessingML by offset, so that an edit leaves all other bytes as they are.
import { ownValue } from '../../../contracts/records.ts';

/**
 * One `w:t` element, whose start tag and content lie between `start` and `end`, or a whole line
 * break, which has no start tag.
 */
export interface TextNode {
  startTag: string | undefined;
  text: string;
  start: number;
  end: number;
}

/** The attributes of a tag, whose values may contain ">". */
const attributes = `(?:\\s+[^\\s=<>/]+\\s*=\\s*(?:"[^"<]*"|'[^'<]*'))*\\s*`;
/** A break with attributes starts a new page or column. */
const textOrParagraphTag = new RegExp(
  `(<w:t${attributes}>)([^<]*)(?=</w:t>)|(<w:br\\s*/>)|<w:p${attributes}/?>|</w:p>`,
  'g',
);
const namedEntities = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export const startTagPattern = (name: string) => new RegExp(`<${name}${attributes}/?>`);

/** The text nodes in document order, in groups that no paragraph boundary divides. */
export function collectTextGroups(xml: string): TextNode[][] {
  const groups: TextNode[][] = [[]];
  for (const match of xml.matchAll(textOrParagraphTag)) {
    const { 0: whole, 1: startTag, index } = match;
    const text = textOf(match);
    if (text === undefined) groups.push([]);
    else groups.at(-1)?.push({ startTag, text, start: index, end: index + whole.length });
  }
  return groups.filter((group) => group.length > 0);
}

/** The outermost paragraphs. Those in a text box count as text of the paragraph that holds it. */
export function collectParagraphs(xml: string): { text: string; end: number }[] {
  const paragraphs = [];
  let depth = 0;
  let text = '';
  for (const match of xml.matchAll(textOrParagraphTag)) {
    const { 0: whole, index } = match;
    const piece = textOf(match);
    if (piece !== undefined) text += piece;
    else if (whole === '</w:p>') depth--;
    else if (!whole.endsWith('/>')) depth++;
    if (depth > 0) continue;
    paragraphs.push({ text, end: index + whole.length });
    text = '';
  }
  return paragraphs;
}

/** Undefined for the tag of a paragraph. Word shows a line feed that is part of a text as a space. */
function textOf([, startTag, content = '', lineBreak]: RegExpMatchArray): string | undefined {
  if (lineBreak) return '\n';
  return startTag && decodeXml(content).replace(/[\r\n]/g, ' ');
}

/** Whether XML 1.0 can hold the text. Office programs refuse a file with any other character. */
export const isXmlText = (text: string) =>
  !/[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/u.test(text);

export const splice = (text: string, start: number, end: number, inserted: string) =>
  text.slice(0, start) + inserted + text.slice(end);

function decodeXml(content: string): string {
  return content.replace(/&(?:#(x[\da-fA-F]+|\d+)|(\w+));/g, (whole, number, name) =>
    number ? String.fromCodePoint(Number(`0${number}`)) : (ownValue(namedEntities, name) ?? whole),
  );
}
