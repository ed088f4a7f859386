import { matchesSelector, parseSimpleSelector, type SimpleSelector } from './selector.ts';
import {
  findRawTextEnd,
  hasContent,
  isRawText,
  readAttribute,
  type Tag,
  TagReader,
} from './tags.ts';

/** `inner` is the content. Without content, every position except `outerStart` is the tag's end. */
export interface ElementLocation {
  outerStart: number;
  outerEnd: number;
  innerStart: number;
  innerEnd: number;
  tagName: string;
  isVoid: boolean;
}

/**
 * Finds the first element that matches a simple selector. Markup in a script's strings counts,
 * since many pages render from there; such an element must end in the same script.
 */
export function findElementBySelector(
  html: string,
  selectorText: string,
): ElementLocation | undefined {
  const selector = parseSimpleSelector(selectorText);
  return selector && findElement(html, selector, new TagReader(html, { skipsComments: true }));
}

// Pairs all tags in one pass. Searching for the end tag at each match would take quadratic time on
// a page with many unclosed elements.
function findElement(
  html: string,
  selector: SimpleSelector,
  tags: TagReader,
  isMarkup = true,
): ElementLocation | undefined {
  // The open start tags; those that don't match the selector are stored as undefined.
  const openByName = new Map<string, (Tag | undefined)[]>();
  let first: ElementLocation | undefined;
  const keep = (found: ElementLocation | undefined) => {
    if (found && !(first && first.outerStart < found.outerStart)) first = found;
  };
  for (let tag = tags.next(); tag; tag = tags.next()) {
    let open = openByName.get(tag.name);
    if (tag.isClosing) {
      const start = open?.pop();
      if (start) keep(locate(start, tag));
      continue;
    }
    const isWanted = !first && matchesSelector(html, tag, selector);
    if (!hasContent(tag)) {
      if (isWanted) keep(locate(tag));
      continue;
    }
    if (!open) {
      open = [];
      openByName.set(tag.name, open);
    }
    open.push(isWanted ? { ...tag } : undefined);
    if (isMarkup && isRawText(tag.name)) {
      const to = findRawTextEnd(html, tag.name, tag.end);
      if (to < 0) break;
      tags.limit = to;
      keep(findElement(html, selector, tags, false));
      tags.limit = html.length;
      tags.position = to;
    }
  }
  return first;
}

function locate(start: Tag, end?: Tag): ElementLocation {
  return {
    outerStart: start.start,
    outerEnd: end?.end ?? start.end,
    innerStart: start.end,
    innerEnd: end?.start ?? start.end,
    tagName: start.name,
    isVoid: !end,
  };
}

/** The position of the end tag matching the start tag that ends at this position, or -1. */
export function findMatchingCloseTag(html: string, tagName: string, position: number): number {
  if (isRawText(tagName)) return findRawTextEnd(html, tagName, position);
  const tags = new TagReader(html, { skipsComments: true });
  tags.position = position;
  let depth = 1;
  for (let tag = tags.next(); tag; tag = tags.next()) {
    if (!hasContent(tag)) continue;
    if (!tag.isClosing && isRawText(tag.name)) tags.skipRawText(tag.name);
    if (tag.name !== tagName) continue;
    depth += tag.isClosing ? -1 : 1;
    if (depth === 0) return tag.start;
  }
  return -1;
}

/** The ids that the elements of a markup text declare, in their order. */
export function listDeclaredIds(html: string): string[] {
  const ids: string[] = [];
  const tags = new TagReader(html, { skipsComments: true });
  for (let tag = tags.next(); tag; tag = tags.next()) {
    if (tag.isClosing) continue;
    const id = readAttribute(html, tag, 'id');
    if (id) ids.push(id);
    if (isRawText(tag.name) && hasContent(tag)) tags.skipRawText(tag.name);
  }
  return ids;
}

const indents = Array.from({ length: 11 }, (_, level) => '  '.repeat(level));

/** One line for each element, indented by its depth: an agent's overview of the page. */
export function buildTagOutline(html: string): string {
  const lines: string[] = [];
  const tags = new TagReader(html);
  let level = 0;
  for (let tag = tags.next(); tag; tag = tags.next()) {
    if (tag.isClosing) {
      if (hasContent(tag)) level = Math.max(0, level - 1);
      continue;
    }
    const indent = indents[level];
    if (indent !== undefined) lines.push(indent + describeTag(html, tag));
    if (!hasContent(tag)) continue;
    level++;
    if (isRawText(tag.name)) tags.skipRawText(tag.name);
  }
  return lines.join('\n');
}

function describeTag(html: string, tag: Tag): string {
  if (tag.end === tag.nameEnd + 1) return tag.name;
  const id = readAttribute(html, tag, 'id');
  const classes = readAttribute(html, tag, 'class')?.trim();
  const selector = classes ? `.${/\s/.test(classes) ? classes.replace(/\s+/g, '.') : classes}` : '';
  return tag.name + (id ? `#${id}` : '') + selector;
}
