// An entry page may carry a copy of the manifest in <meta name="kivoapp-manifest" content="…">.
import { isRecord } from '../records.ts';

const metaTag =
  /(<meta\b[^>]*?\sname\s*=\s*["']kivoapp-manifest["'][^>]*?\scontent\s*=\s*)(["'])(.*?)\2/is;

const references: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};
const characters = new Map(Object.entries(references).map(([text, name]) => [name, text]));

/** The page with these members set in the tag. Undefined if there is no usable tag or no change. */
export function setEntryMetaFields(
  page: string,
  fields: Record<string, unknown>,
): string | undefined {
  const [, , quote = '', content = ''] = metaTag.exec(page) ?? [];
  const copy = parseContent(content);
  if (!copy || Object.entries(fields).every(([name, value]) => copy[name] === value)) {
    return undefined;
  }
  const encoded = JSON.stringify({ ...copy, ...fields }).replace(
    new RegExp(`[&<>${quote}]`, 'g'),
    (character) => references[character] ?? character,
  );
  return page.replace(metaTag, (_tag, start) => `${start}${quote}${encoded}${quote}`);
}

function parseContent(content: string): Record<string, unknown> | undefined {
  try {
    const json = content.replace(/&(?:#(x[\da-f]+|\d+)|\w+);/gi, (reference, code?: string) =>
      code ? String.fromCodePoint(Number(`0${code}`)) : (characters.get(reference) ?? reference),
    );
    const value: unknown = JSON.parse(json);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
