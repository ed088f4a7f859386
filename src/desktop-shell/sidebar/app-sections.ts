// Splits the app list into the sidebar's sections.
import { resolveLocalizedString, toEngineLocale } from '../../../contracts/locales.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { type AppGroup, type ListSlice, orderApps } from '../../store/apps/list-slice.ts';
import { matchesSearch } from '../list-rows/search-names.ts';
import { findOfficialListing } from './built-in-apps.ts';

export interface ListedApp {
  app: KivoAppEntry;
  appId: string;
  name: string;
  /** Only built-in apps have one. */
  rank: number | undefined;
}

interface AppSections {
  builtIn: ListedApp[];
  groups: (AppGroup & { apps: ListedApp[] })[];
  myApps: ListedApp[];
}

type Lists = Pick<ListSlice, 'apps' | 'appOrder' | 'customGroups' | 'appGroupMap'>;

/** The search looks at names and descriptions. */
export function splitIntoSections(lists: Lists, search: string, locale: Locale): AppSections {
  const builtIn: ListedApp[] = [];
  const myApps: ListedApp[] = [];
  const groups = lists.customGroups.map((group) => ({ ...group, apps: [] as ListedApp[] }));
  for (const app of orderApps(lists.apps, lists.appOrder)) {
    const official = findOfficialListing(app, locale);
    const name = official?.name ?? appNameOf(app, locale);
    const about = resolveLocalizedString(app.package.manifest.description, toEngineLocale(locale));
    if (!matchesSearch(`${name}\n${about}`, search)) continue;
    const appId = appIdOf(app);
    const group = groups.find(({ id }) => id === lists.appGroupMap[appId]);
    const section = official ? builtIn : (group?.apps ?? myApps);
    section.push({ app, appId, name, rank: official?.rank });
  }
  return {
    builtIn: builtIn.sort((one, other) => (one.rank ?? 0) - (other.rank ?? 0)),
    // An empty group stays as a drop target, except in search results.
    groups: groups.filter(({ apps }) => !search.trim() || apps.length > 0),
    myApps,
  };
}
