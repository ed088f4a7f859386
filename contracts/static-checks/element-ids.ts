// The ids that an app's elements can have.
import type { AnyNode } from 'acorn';
import type { LoadedPage } from './load-page.ts';
import { listTexts, memberName, readText, UNKNOWN_PART } from './parse-script.ts';

export interface ElementIds {
  /** Whether some element has this id, as far as the app's files can tell. */
  mayExist(id: string): boolean;
  /** Whether some ids are computed in a way that the code doesn't show. */
  areSomeUnknown: boolean;
}

const ID_ATTRIBUTE = /\bid\s*=\s*\\?(["']?)([^"'\s<>\\]+)\1/gi;

export function collectElementIds({ files, markup, scripts }: LoadedPage): ElementIds {
  const ids = new Set<string>();
  const addMarkup = (text: string) => {
    for (const [, , id = ''] of text.matchAll(ID_ATTRIBUTE)) ids.add(id);
  };
  addMarkup(markup);
  // Frameworks bind attributes, as in `:id="…"`.
  if (/[:[]id\b/.test(markup)) ids.add(UNKNOWN_PART);
  for (const [path, blob] of files.files) {
    // Markup and data that a script can fetch and insert.
    if (blob.kind === 'text' && /\.(?:html?|svg|json|txt|xml)$/.test(path)) addMarkup(blob.content);
  }
  for (const script of scripts) {
    for (const { text } of listTexts(script)) addMarkup(text);
    for (const node of script.nodes) ids.add(assignedId(node) ?? '');
  }
  return { mayExist: matcherFor(ids), areSomeUnknown: ids.has(UNKNOWN_PART) };
}

/** The id that `element.id = …`, `setAttribute('id', …)` or `{ id: … }` gives to an element. */
function assignedId(node: AnyNode): string | undefined {
  if (node.type === 'AssignmentExpression' && memberName(node.left) === 'id') {
    return readText(node.right) ?? UNKNOWN_PART;
  }
  if (node.type === 'CallExpression' && node.arguments.length >= 2) {
    const [name, value] = node.arguments.slice(-2);
    const isId = name && value && readText(name) === 'id';
    return isId ? (readText(value) ?? UNKNOWN_PART) : undefined;
  }
  if (node.type !== 'Property' || node.key.type !== 'Identifier' || node.key.name !== 'id') {
    return undefined;
  }
  return readText(node.value);
}

/** No page looks up a longer id, and finding the unknown parts of one can take quadratic time. */
const MAX_ID_LENGTH = 1000;

/** Unknown parts match anything, as long as something else in the text is certain. */
export function matcherFor(texts: Iterable<string>): (id: string) => boolean {
  const exact = new Set<string>();
  const patterns: string[][] = [];
  for (const text of texts) {
    if (text.length > MAX_ID_LENGTH) continue;
    const parts = text.split(/__unknown__|\{\{.{0,200}?\}\}|\$\{.{0,200}?\}/);
    if (parts.length === 1) exact.add(text);
    else if (parts.some(Boolean)) patterns.push(parts);
  }
  return (id) => exact.has(id) || patterns.some((parts) => consistsOf(id, parts));
}

/** Whether the parts follow each other in the id. An expression could take exponential time. */
function consistsOf(id: string, [first = '', ...others]: string[]): boolean {
  const last = others.pop() ?? '';
  if (!id.startsWith(first) || !id.endsWith(last)) return false;
  let end = first.length;
  for (const part of others) {
    const start = id.indexOf(part, end);
    if (start < 0) return false;
    end = start + part.length;
  }
  return end + last.length <= id.length;
}
