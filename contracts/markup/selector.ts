import { readAttribute, type Tag } from './tags.ts';

/** A selector for one element: no combinators, lists or pseudo-classes. */
export interface SimpleSelector {
  tag?: string;
  id?: string;
  classes: string[];
  attrs: { name: string; value?: string }[];
}

const tagPattern = /[A-Za-z][A-Za-z0-9-]*/y;
const partPattern = /#([A-Za-z][\w-]*)|\.([A-Za-z_-][\w-]*)|\[([A-Za-z][\w-]*)(?:="([^"]*)")?\]/y;

const maxSelectorLength = 1000;

/** Undefined if the text is not a simple selector. */
export function parseSimpleSelector(text: string): SimpleSelector | undefined {
  const source = text.trim();
  if (source === '' || source.length > maxSelectorLength || /[\s>+~,]/.test(source))
    return undefined;
  const selector: SimpleSelector = { classes: [], attrs: [] };
  tagPattern.lastIndex = 0;
  const tag = tagPattern.exec(source)?.[0];
  if (tag) selector.tag = tag.toLowerCase();
  let at = tag?.length ?? 0;
  while (at < source.length) {
    partPattern.lastIndex = at;
    const part = partPattern.exec(source);
    if (!part) return undefined;
    const [whole, id, className, attribute, value] = part;
    if (id) selector.id = id;
    if (className) selector.classes.push(className);
    if (attribute) selector.attrs.push({ name: attribute.toLowerCase(), value });
    at += whole.length;
  }
  return selector;
}

export function matchesSelector(html: string, tag: Tag, selector: SimpleSelector): boolean {
  if (selector.tag && selector.tag !== tag.name) return false;
  if (selector.id && readAttribute(html, tag, 'id') !== selector.id) return false;
  if (selector.classes.length > 0) {
    const value = readAttribute(html, tag, 'class');
    if (!selector.classes.every((name) => value?.includes(name))) return false;
    const names = value?.split(/\s+/) ?? [];
    if (!selector.classes.every((name) => names.includes(name))) return false;
  }
  return selector.attrs.every(({ name, value }) => {
    const found = readAttribute(html, tag, name);
    return found !== undefined && (value === undefined || found === value);
  });
}
