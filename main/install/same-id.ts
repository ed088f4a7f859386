// Two people may give their apps the same id, so a package need not be a version of the app that has
// it. Otherwise "Weather" would replace "My Diary" and read its data.
import { readAppVersion } from '../../contracts/package/app-dir-reader.ts';
import { coexistingId, comparableNames } from '../../contracts/publish/install-decision.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { type DataOwner, getDeletedAppTombstone } from '../app-index/tombstones.ts';
import { readAnyManifest, readLineage } from './package-record.ts';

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
  /** `same`: another version of it. `unclear`: one of them has no lineage, and the names differ. */
  | { kind: 'same' | 'unclear'; installed: InstalledApp }
  /** `present` is the app that an earlier version of the package was installed as. */
  | { kind: 'other'; installed: InstalledApp; present: InstalledApp | undefined };

export function relateToInstalled({ appId, manifest, lineage }: Incoming): Relation {
  const installed = findInstalledApp(appId);
  if (!installed) return { kind: 'new' };
  const known = lineageOfInstalled(appId);
  if (known && known === lineage) return { kind: 'same', installed };
  const present = findInstalledApp(idBeside({ appId, manifest, lineage }));
  if (present || (known && lineage)) return { kind: 'other', installed, present };
  const folder = resolveAppRuntimeDirPath(appId, 'branch') ?? '';
  const names = namesIn(readAnyManifest(folder) ?? {});
  const hasSameName = namesIn(manifest).some((name) => names.includes(name));
  return { kind: hasSameName ? 'same' : 'unclear', installed };
}

/** Whether the data stored under the id are those of another app, which the user has deleted. */
export function isDataOfAnother({ appId, manifest, lineage }: Incoming): boolean {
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
    lineage: folders.map(readLineage).find(Boolean),
    names: names.length > 0 ? [...new Set(names)] : undefined,
  };
}

/** The id under which a package is installed beside an unrelated app that has its id. */
export function idBeside({ appId, manifest, lineage }: Incoming): string {
  return coexistingId({ id: appId, lineage: lineage ?? String(namesIn(manifest)[0]) });
}

export function lineageOfInstalled(appId: string): string | undefined {
  return readLineage(resolveAppDir(appId)) ?? readLineage(resolveAppDir(appId, 'main'));
}

export function findInstalledApp(appId: string): InstalledApp | undefined {
  const folder = resolveAppRuntimeDirPath(appId, 'branch');
  if (!folder) return undefined;
  const manifest = readAnyManifest(folder) ?? {};
  const names = isRecord(manifest.name) ? Object.values(manifest.name) : [manifest.name];
  const name = names.find(isText) ?? appId;
  return { appId, name, version: readAppVersion(folder) ?? '' };
}

const namesIn = ({ name, localized_name }: Manifest) => comparableNames(name, localized_name);
