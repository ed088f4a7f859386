// Replaces text without touching its formatting, also where a phrase is split across runs.
import { escapeHtml } from '../../../contracts/escape-html.ts';
import { readParts, textPartsOf, writeParts } from './package.ts';
import { collectTextGroups, splice, type TextNode } from './xml.ts';

interface Replacement {
  find: string;
  replace: string;
}

interface Match {
  find: string;
  start: number;
  end: number;
  replace: string;
}

/** Undefined if nothing was found; the file is then untouched. */
export async function applyDocxTextReplacements(path: string, replacements: Replacement[]) {
  const parts = await readParts(path);
  const changedParts = [];
  const notFound = new Set(replacements.map(({ find }) => find));
  for (const [part, before] of textPartsOf(parts)) {
    const { xml, found } = rewriteXmlPart(before, replacements);
    if (found.length === 0) continue;
    parts.set(part, Buffer.from(xml));
    changedParts.push({ part, replacements: found.length });
    for (const text of found) notFound.delete(text);
  }
  if (changedParts.length === 0) return undefined;
  return {
    backupPath: await writeParts(path, parts, 'stored'),
    replacementsApplied: changedParts.reduce((sum, part) => sum + part.replacements, 0),
    changedParts,
    ...(notFound.size > 0 && { notFound: [...notFound] }),
  };
}

/** A match never spans paragraphs, or "12" would match the neighbouring table cells "1" and "2". */
export function rewriteXmlPart(xml: string, replacements: Replacement[]) {
  const findMatches = createMatcher(replacements);
  const pieces: string[] = [];
  let copiedUpTo = 0;
  const found: string[] = [];
  for (const nodes of collectTextGroups(xml)) {
    const matches = findMatches(nodes.map(({ text }) => text).join(''));
    found.push(...matches.map(({ find }) => find));
    let offset = 0;
    for (const node of nodes) {
      const text = applyMatches(node.text, offset, matches);
      offset += node.text.length;
      if (text === node.text) continue;
      pieces.push(xml.slice(copiedUpTo, node.start), render(node, text));
      copiedUpTo = node.end;
    }
  }
  return { xml: pieces.join('') + xml.slice(copiedUpTo), found };
}

/** Matches from left to right; at one position the longest `find` wins. */
function createMatcher(replacements: Replacement[]): (text: string) => Match[] {
  const replacementOf = new Map(replacements.map(({ find, replace }) => [find, replace]));
  const longestFirst = [...replacementOf.keys()].sort((one, other) => other.length - one.length);
  const pattern = new RegExp(longestFirst.map(RegExp.escape).join('|'), 'gu');
  return (text) =>
    [...text.matchAll(pattern)].map(({ 0: find, index }) => ({
      find,
      start: index,
      end: index + find.length,
      replace: replacementOf.get(find) ?? find,
    }));
}

/** The node in which a match begins takes the whole replacement; later ones lose their share. */
function applyMatches(text: string, offset: number, matches: Match[]): string {
  return matches
    .filter(({ start, end }) => start < offset + text.length && end > offset)
    .reduceRight(
      (edited, { start, end, replace }) =>
        splice(
          edited,
          Math.max(0, start - offset),
          Math.min(text.length, end - offset),
          start >= offset ? replace : '',
        ),
      text,
    );
}

/** Line breaks are elements of their own. */
function render({ startTag }: TextNode, text: string): string {
  const lines = text.split(/\r?\n/);
  if (startTag) {
    return lines
      .map((line) => startTagFor(startTag, line) + escapeHtml(line))
      .join('</w:t><w:br/>');
  }
  return lines
    .map((line) => line && `${startTagFor('<w:t>', line)}${escapeHtml(line)}</w:t>`)
    .join('<w:br/>');
}

/** Word drops the spaces at a text's edges unless told to preserve them. */
function startTagFor(startTag: string, text: string): string {
  if (!/^\s|\s$/.test(text) || /xml:space=["']preserve/.test(startTag)) return startTag;
  return startTag
    .replace(/(?<!\s)\s+xml:space=(["']).*?\1/, '')
    .replace(/>$/, ' xml:space="preserve">');
}
