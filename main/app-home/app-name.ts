import {
  localizedNameOf,
  resolveLocalizedString,
  toEngineLocale,
} from '../../contracts/locales.ts';
import {
  readJsonRecord,
  readKivoJson,
  readV2Manifest,
} from '../../contracts/package/app-dir-reader.ts';
import { chooseLocale } from '../../contracts/texts/choose-locale.ts';
import { readGivenName } from '../core/given-names.ts';
import { resolveActiveDir } from './app-layout.ts';

/** What the user calls the app: the name that they gave it, or else the one that it has by itself. */
export function nameOfApp(appId: string, locale = 'en'): string {
  const language = toEngineLocale(chooseLocale(null, [locale]));
  const given = resolveLocalizedString(readGivenName(appId), language).trim();
  return given || localizedNameOf(readManifest(resolveActiveDir(appId)), language).trim() || appId;
}

const readManifest = (folder: string) =>
  readV2Manifest(folder) ??
  readKivoJson(folder)?.manifest ??
  readJsonRecord(folder, 'manifest.json');
