// Which apps count as built-in, where they stand in the sidebar and what they are called there.
import { isRecord } from '../../../contracts/records.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';

interface OfficialApp extends Record<Locale, string> {
  ids: string[];
  /** Lower case and without white space. An app with such a name ranks like the first id. */
  names: string[];
}

const OFFICIAL_APPS: OfficialApp[] = [
  {
    en: 'KivoOffice',
    zh: 'KivoOffice',
    ids: ['app.local.kivooffice', 'kivooffice-poc'],
    names: ['kivooffice'],
  },
  {
    en: 'Kivo Console',
    zh: 'Kivo 控制台',
    ids: ['app.local.kivo-console'],
    names: ['kivoconsole', 'quarn控制台'],
  },
  {
    en: 'KivoStrell Console',
    zh: 'KivoStrell控制台',
    ids: ['app.local.kivostrell-console'],
    names: ['kivostrellconsole', 'kivostrell控制台'],
  },
  { en: 'Pellory', zh: '佩洛', ids: ['app.local.pellory'], names: ['pellory', '佩洛'] },
  {
    en: 'Browser',
    zh: '浏览器',
    ids: ['app.local.browser', 'browser'],
    names: ['browser', '浏览器'],
  },
  {
    en: 'KivoLive',
    zh: 'KivoLive',
    ids: ['app.local.kivorec', 'app.local.kivo-rec'],
    names: ['kivorec'],
  },
  {
    en: 'Tolvin',
    zh: 'Tolvin',
    ids: ['app.local.tolvin', 'app.local.tolvin-v4', 'tolvin'],
    names: ['tolvin', 'tolvinv4'],
  },
];
const OFFICIAL_APP_ORDER = OFFICIAL_APPS.flatMap(({ ids }) => ids);

interface OfficialListing {
  rank: number;
  /** Shown in place of the manifest's name. */
  name: string | undefined;
}

/** Such an app keeps its name whatever the user calls it. */
export const hasOfficialId = (appId: string) => OFFICIAL_APP_ORDER.includes(appId);

/** Undefined for an app that is not built-in. */
export function findOfficialListing(
  app: KivoAppEntry,
  locale: Locale,
): OfficialListing | undefined {
  const appId = appIdOf(app);
  const byId = OFFICIAL_APPS.find(({ ids }) => ids.includes(appId));
  if (byId) return { rank: OFFICIAL_APP_ORDER.indexOf(appId), name: byId[locale] };

  const name = appNameOf(app, locale).toLowerCase().replace(/\s/g, '');
  const byName = OFFICIAL_APPS.find(({ names }) => names.includes(name));
  if (isFromOfficialRepository(app)) {
    return { rank: OFFICIAL_APP_ORDER.length, name: byName?.[locale] };
  }
  return byName && { rank: OFFICIAL_APP_ORDER.indexOf(byName.ids[0] ?? ''), name: byName[locale] };
}

function isFromOfficialRepository(app: KivoAppEntry): boolean {
  const repository = import.meta.env.VITE_OFFICIAL_APP_REPO;
  const source = app.package.manifest.update_source;
  return Boolean(repository) && isRecord(source) && source.repo === repository;
}
