// Locates text in WordprocessingML by offset, so that an edit leaves all other bytes as they are.
import { ownValue } from '../../../contracts/records.ts';

/** One `w:t` element. `start` and `end` enclose its start tag and its content. */
export interface TextNode {
  startTag: string;
  text: string;
  start: number;
  end: number;
}

/** The attributes of a tag, whose values may contain ">". */
const attributes = `(?:\\s+[^\\s=<>/]+\\s*=\\s*(?:"[^"<]*"|'[^'<]*'))*\\s*`;
const textOrParagraphTag = new RegExp(
  `(<w:t${attributes}>)([^<]*)(?=</w:t>)|<w:p${attributes}/?>|</w:p>`,
  'g',
);
const namedEntities = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export const startTagPattern = (name: string) => new RegExp(`<${name}${attributes}/?>`);

/** The text nodes in document order, in groups that no paragraph boundary divides. */
export function collectTextGroups(xml: string): TextNode[][] {
  const groups: TextNode[][] = [[]];
  for (const { 0: whole, 1: startTag, 2: content = '', index } of xml.matchAll(
    textOrParagraphTag,
  )) {
    if (!startTag) groups.push([]);
    else {
      const node = { startTag, text: decodeXml(content), start: index, end: index + whole.length };
      groups.at(-1)?.push(node);
    }
  }
  return groups.filter((group) => group.length > 0);
}

/** The outermost paragraphs. Those in a text box count as text of the paragraph that holds it. */
export function collectParagraphs(xml: string): { text: string; end: number }[] {
  const paragraphs = [];
  let depth = 0;
  let text = '';
  for (const { 0: whole, 1: startTag, 2: content = '', index } of xml.matchAll(
    textOrParagraphTag,
  )) {
    if (startTag) text += decodeXml(content);
    else if (whole === '</w:p>') depth--;
    else if (!whole.endsWith('/>')) depth++;
    if (depth > 0) continue;
    paragraphs.push({ text, end: index + whole.length });
    text = '';
  }
  return paragraphs;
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
