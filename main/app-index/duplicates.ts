// One app can lie in several containers, for example after a migration that generated new ids.
import type { ScannedAppEntry } from '../../contracts/ipc/apps-index.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';

/** The built-in hub app, which always wins over its duplicates. */
const RALLYROOM_CANONICAL_APP_ID = 'app.local.rallyroom';

interface Duplicate {
  canonicalAppId: string;
  /** The identity that both containers claim. */
  key: string;
}

/** The apps to hide, by app id. Among equally ranked ones, the first in the list stays. */
export function findDuplicates(
  apps: readonly ScannedAppEntry[],
  isExempt: (appId: string) => boolean,
): Map<string, Duplicate> {
  const owners = new Map<string, string>();
  const duplicates = new Map<string, Duplicate>();
  for (const app of apps.toSorted((a, b) => rank(a) - rank(b))) {
    if (isExempt(app.appId)) continue;
    const keys = identityKeys(app);
    const [duplicate] = keys.flatMap((key) => {
      const canonicalAppId = owners.get(key);
      return canonicalAppId ? [{ canonicalAppId, key }] : [];
    });
    if (duplicate) duplicates.set(app.appId, duplicate);
    else for (const key of keys) owners.set(key, app.appId);
  }
  return duplicates;
}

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
