// The names that the user gave to apps, which only the shell page changes.
import { resolveLocalizedString } from '../../contracts/locales.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { APP_NAMES_STORAGE_KEY } from '../../contracts/shell-storage.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { getShellStorage } from './shell-storage.ts';

/** In every language, or by locale. */
export type GivenName = string | Record<string, string>;

export async function readGivenName(appId: string): Promise<GivenName | undefined> {
  try {
    const names: unknown = JSON.parse(getShellStorage().read(APP_NAMES_STORAGE_KEY) ?? 'null');
    const name = isRecord(names) && Object.hasOwn(names, appId) ? names[appId] : undefined;
    return isText(name) || isRecord(name) ? (name as GivenName) : undefined;
  } catch {
    return undefined;
  }
}

export async function readGivenNameIn(appId: string, locale: Locale): Promise<string | undefined> {
  const name = await readGivenName(appId);
  return resolveLocalizedString(name, locale === 'zh' ? 'zh-CN' : 'en').trim() || undefined;
}
