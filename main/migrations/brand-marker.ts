import { existsSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { getUserDataDir } from '../core/paths.ts';

export const BRAND_MARKER = '.kivo-migrated';

/** Its presence alone ends the migration from the former brand. */
export const getBrandMarkerPath = () => join(getUserDataDir(), BRAND_MARKER);

export const getFormerUserDataDir = () => resolve(getUserDataDir(), '..', 'QuarnStrell');

export function hasFormerUserData(): boolean {
  const former = getFormerUserDataDir();
  return former !== resolve(getUserDataDir()) && existsSync(former);
}

export function markNoFormerData(): void {
  const marker = { from: null, at: Date.now(), reason: 'no-legacy-data' };
  writeFileSync(getBrandMarkerPath(), JSON.stringify(marker, null, 2));
}
