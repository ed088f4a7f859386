// An entry page may carry a copy of the manifest in <meta name="kivoapp-manifest" content="…">.
import { escapeHtml, unescapeHtml } from '../escape-html.ts';
import { parseRecord } from '../records.ts';

/** The page with these members set in the tag. Undefined if there is no usable tag or no change. */
export function setEntryMetaFields(
  page: string,
  fields: Record<string, unknown>,
): string | undefined {
  const { quote, start, end } = findContent(page) ?? {};
  const copy = quote && parseRecord(unescapeHtml(page.slice(start, end)));
  if (!copy || Object.entries(fields).every(([name, value]) => copy[name] === value)) {
    return undefined;
  }
  const encoded = JSON.stringify({ ...copy, ...fields }).replace(
    new RegExp(`[&<>${quote}]`, 'g'),
    escapeHtml,
  );
  return page.slice(0, start) + encoded + page.slice(end);
}

/** Step by step, since one expression takes cubic time on a page of unclosed tags. */
function findContent(page: string) {
  for (const { 0: tag, index } of page.matchAll(/<meta\b[^>]*/gi)) {
    const name = /\sname\s*=\s*["']kivoapp-manifest["']/i.exec(tag);
    if (!name) continue;
    const nameEnd = name.index + name[0].length;
    const content = /\scontent\s*=\s*(["'])/i.exec(tag.slice(nameEnd));
    if (!content) continue;
    const [attribute, quote = ''] = content;
    const start = index + nameEnd + content.index + attribute.length;
    const end = page.indexOf(quote, start);
    if (end >= 0) return { quote, start, end };
  }
  return undefined;
}
