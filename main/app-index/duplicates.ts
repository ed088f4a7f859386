// One app can lie in several containers, for example after a migration that generated new ids.
import type { ScannedAppEntry } from '../../contracts/ipc/apps-index.ts';
import { localizedNameOf } from '../../contracts/locales.ts';
import { lineageOf } from '../../contracts/package/lineage.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';

/** The built-in hub app, which always wins over its duplicates. */
const RALLYROOM_CANONICAL_APP_ID = 'app.local.rallyroom';

interface Duplicate {
  canonical: ScannedAppEntry;
  /** The identity that both containers claim. */
  key: string;
}

/** The apps to hide, by app id. Among equally ranked ones, the first in the list stays. */
export function findDuplicates(
  apps: readonly ScannedAppEntry[],
  isExempt: (appId: string) => boolean,
): Map<string, Duplicate> {
  const owners = new Map<string, ScannedAppEntry[]>();
  const duplicates = new Map<string, Duplicate>();
  for (const app of apps.toSorted((a, b) => rank(a) - rank(b))) {
    if (isExempt(app.appId)) continue;
    const keys = identityKeys(app);
    const [duplicate] = keys.flatMap((key) => {
      const canonical = owners.get(key)?.find((owner) => isCopyOf(owner, app, key));
      return canonical ? [{ canonical, key }] : [];
    });
    if (duplicate) duplicates.set(app.appId, duplicate);
    else for (const key of keys) owners.set(key, [...(owners.get(key) ?? []), app]);
  }
  return duplicates;
}

/** Every remix declares the update source of its original, and two people may choose the same id. */
function isCopyOf(original: ScannedAppEntry, app: ScannedAppEntry, key: string): boolean {
  const [originalId, id] = [original, app].map(dnaIdOf);
  if (id) return id === originalId;
  return key.startsWith('id:') || nameOf(original) === nameOf(app);
}

export const dnaIdOf = ({ package: { manifest } }: ScannedAppEntry) => lineageOf(manifest).dna_id;

const nameOf = ({ package: { manifest } }: ScannedAppEntry) => {
  const { name, localized_name } = manifest;
  return localizedNameOf({ name, localized_name }, 'en');
};

function rank({ appId, package: { manifest } }: ScannedAppEntry): number {
  if (appId === RALLYROOM_CANONICAL_APP_ID) return 0;
  return appId === sanitizeAppId(manifest.id) ? 1 : 2;
}

function identityKeys({ package: { manifest } }: ScannedAppEntry): string[] {
  const source = isRecord(manifest.update_source) ? manifest.update_source : {};
  const { type, repo, branch, app_path, path } = source;
  const keys = [`id:${manifest.id}`];
  if (type === 'github' && isText(repo)) {
    keys.push(`update:github:${repo.toLowerCase()}:${branch || 'main'}:${app_path ?? ''}`);
  } else if (type === 'directory' && isText(path)) {
    keys.push(`update:directory:${path}`);
  }
  return keys;
}
