// An app's author chooses its name, and the program quotes it in its own questions.
import { replaceInvisible } from '@kivostrell/node-kit/invisible-text';
import { isRecord } from '../records.ts';

/** Every question puts a name between such quotes. */
const quotes = /["“”„‟〝〞＂「」『』]/g;

/** Without anything that hides, turns around or ends the text beside the name. */
export const cleanName = (name: string): string =>
  replaceInvisible(name, '')
    .replace(/[\p{Cc}\s\u2800]+/gu, ' ')
    .replace(quotes, "'")
    .trim();

/** For any manifest, unvalidated ones too. Readers call it, so that nobody else has to. */
export function withCleanNames<M extends Record<string, unknown>>(manifest: M): M {
  const cleaned = ['name', 'localized_name']
    .filter((field) => field in manifest)
    .map((field) => [field, clean(manifest[field])]);
  return { ...manifest, ...Object.fromEntries(cleaned) };
}

function clean(name: unknown): unknown {
  if (typeof name === 'string') return cleanName(name);
  if (!isRecord(name)) return name;
  return Object.fromEntries(Object.entries(name).map(([locale, text]) => [locale, clean(text)]));
}
