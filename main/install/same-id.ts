// Two people may give their apps the same id, so a package need not be a version of the app that has
// it. Otherwise "Weather" would replace "My Diary" and read its data.
import { BROWSER_KIVOAPP_IDS } from '../../contracts/browser/app-ids.ts';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { readAppVersion } from '../../contracts/package/app-dir-reader.ts';
import {
  coexistingId,
  comparableNames,
  originalId,
} from '../../contracts/publish/install-decision.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { type DataOwner, getDeletedAppTombstone } from '../app-index/tombstones.ts';
import { readAnyManifest, readFamily } from './package-record.ts';

type Manifest = Record<string, unknown>;

export interface Incoming {
  appId: string;
  manifest: Manifest;
  lineage: string | undefined;
}

export interface InstalledApp {
  appId: string;
  name: string;
  version: string;
}

export type Relation =
  | { kind: 'new' }
  /** `same`: another version of it, which may lie beside the app of its id. `unclear`: nothing proves it. */
  | { kind: 'same' | 'unclear'; installed: InstalledApp }
  /** Without `installed`, the id belongs to the data of a deleted app. */
  | { kind: 'other'; installed?: InstalledApp };

/**
 * The agent of the built-in Browser acts with the user's sign-ins, and the main chat's runs carry an
 * app id too. No file that the user imports may have such an id.
 */
const reservedIds: readonly string[] = [...BROWSER_KIVOAPP_IDS, MAIN_CHAT_APP_ID];

/** A friend may have had the app beside one of theirs, and sent it back with the id that it got there. */
export function describeIncoming(
  id: string,
  manifest: Manifest,
  lineage: string | undefined,
): Incoming {
  const isVersionOf = (original: string) =>
    !findInstalledApp(id) && lineagesOfInstalled(original).includes(lineage ?? '');
  const appId = lineage ? originalId({ id, lineage }, isVersionOf) : id;
  const incoming = { appId, manifest, lineage };
  const isReserved = reservedIds.includes(incoming.appId);
  return isReserved ? { ...incoming, appId: idBeside(incoming) } : incoming;
}

/**
 * Equal lineages make two packages versions of one app. Different ones don't prove the contrary: older
 * versions of the program gave packages without a lineage a random one.
 */
export function relateToInstalled(incoming: Incoming): Relation {
  const { appId, manifest, lineage } = incoming;
  const installed = findInstalledApp(appId);
  const known = lineagesOfInstalled(appId);
  if (installed && lineage && known.includes(lineage)) return { kind: 'same', installed };
  const beside = findInstalledApp(idBeside(incoming));
  if (beside) return { kind: 'same', installed: beside };
  if (!installed) return { kind: isDataOfAnother(incoming) ? 'other' : 'new' };
  const isUnclear = !lineage || known.length === 0 || hasNameOf(appId, manifest);
  return { kind: isUnclear ? 'unclear' : 'other', installed };
}

/** Whether the installed app has one of the manifest's names, by itself or from the user. */
export function hasNameOf(appId: string, manifest: Manifest): boolean {
  const folder = resolveAppRuntimeDirPath(appId, 'branch');
  const names = namesIn((folder && readAnyManifest(folder)) || {});
  names.push(...comparableNames(nameOfApp(appId)));
  return namesIn(manifest).some((name) => names.includes(name));
}

/** What the user's agents make may get a new lineage each time, so an equal name is enough for it. */
export const isDataOfAnotherThan = (ownWork: Incoming): boolean =>
  isDataOfAnother(ownWork) && isDataOfAnother({ ...ownWork, lineage: undefined });

/** Whether the data stored under the id are those of another app, which the user has deleted. */
function isDataOfAnother({ appId, manifest, lineage }: Incoming): boolean {
  const owner = getDeletedAppTombstone(appId);
  if (!owner || findInstalledApp(appId)) return false;
  if (owner.lineage && lineage) return owner.lineage !== lineage;
  const { names } = owner;
  return names !== undefined && !namesIn(manifest).some((name) => names.includes(name));
}

/** Takes the folders of an app's copies. */
export function readDataOwner(folders: readonly string[]): DataOwner {
  const names = folders.flatMap((folder) => namesIn(readAnyManifest(folder) ?? {}));
  return {
    lineage: folders.map(readFamily).find(Boolean),
    names: names.length > 0 ? [...new Set(names)] : undefined,
  };
}

/** The id under which a package is installed beside an unrelated app that has its id. */
export const idBeside = ({ appId, manifest, lineage }: Incoming): string =>
  coexistingId({ id: appId, lineage: lineage ?? String(namesIn(manifest)[0]) });

const lineagesOfInstalled = (appId: string): string[] =>
  (['branch', 'main'] as const).flatMap((mode) => readFamily(resolveAppDir(appId, mode)) ?? []);

export function findInstalledApp(appId: string): InstalledApp | undefined {
  const folder = resolveAppRuntimeDirPath(appId, 'branch');
  if (!folder) return undefined;
  return { appId, name: nameOfApp(appId), version: readAppVersion(folder) ?? '' };
}

const namesIn = ({ name, localized_name }: Manifest) => comparableNames(name, localized_name);
