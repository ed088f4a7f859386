import { escapeHtml } from '../escape-html.ts';
import { isRawText, TagReader } from '../markup/tags.ts';
import { ownValue } from '../records.ts';

export const placeholderPattern = /\{\{\s*([A-Z_][A-Z0-9_]*)\s*\}\}/g;

interface SubstitutionResult {
  html: string;
  substituted: string[];
  missing: string[];
  /** Also true for double braces around text that is not a valid key. */
  has_residual_placeholders: boolean;
  /** Keys inside a script or style element, where HTML escaping does not make a value safe. */
  unsafe_context_keys: string[];
}

/** Each key once, in order of first appearance. */
export function listPlaceholderKeys(html: string): string[] {
  return [...new Set(Array.from(html.matchAll(placeholderPattern), ([, key = '']) => key))];
}

export function substituteConfigValues(
  html: string,
  values: Readonly<Record<string, unknown>>,
): SubstitutionResult {
  const isGiven = (key: string) => (ownValue(values, key) ?? null) !== null;
  // One pass, so that a placeholder inside a value is not filled in turn.
  const filled = html.replace(placeholderPattern, (placeholder, key: string) =>
    isGiven(key) ? escapeHtml(String(values[key])) : placeholder,
  );
  const keys = listPlaceholderKeys(html);
  return {
    html: filled,
    substituted: keys.filter(isGiven),
    missing: keys.filter((key) => !isGiven(key)),
    has_residual_placeholders: hasBracedText(filled),
    unsafe_context_keys: listPlaceholderKeys(listRawTexts(html).join('|')),
  };
}

/** Searches between the closing braces: a pattern takes quadratic time on unclosed ones. */
const hasBracedText = (text: string) =>
  text
    .split('}}')
    .slice(0, -1)
    .some((part) => /\{\{./s.test(part.slice(part.lastIndexOf('}') + 1)));

/** The content of the page's scripts and styles. */
function listRawTexts(html: string): string[] {
  const texts: string[] = [];
  const tags = new TagReader(html);
  for (let tag = tags.next(); tag; tag = tags.next()) {
    if (tag.isClosing || !isRawText(tag.name)) continue;
    const start = tag.end;
    tags.skipRawText(tag.name);
    texts.push(html.slice(start, tags.position));
  }
  return texts;
}
