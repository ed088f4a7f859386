// Decides what seeding does with one preset. It never replaces an app that was edited or whose
// version it cannot read, and never brings back one that the user deleted.
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import {
  RUNTIME_MANIFEST_FILENAMES,
  readAppVersion,
} from '../../contracts/package/app-dir-reader.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { readRelease } from '../../contracts/package/release.ts';
import { holdsOwnWork, wasEditedHere } from '../app-branch/release-record.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { getDeletedAppTombstone } from '../app-index/tombstones.ts';

type PresetUpgradeDecision =
  /** In both cases the container holds no app, at most leftovers such as logs. */
  | { action: 'install' | 'deleted' }
  | { action: 'upgrade'; from: string; to: string }
  | { action: 'skip' | 'preserve'; reason: string };

/** The files that one install writes are never further apart than this. */
const installWindowMs = 5 * 60_000;

export async function decideUpgrade(
  appId: string,
  presetVersion?: string,
): Promise<PresetUpgradeDecision> {
  const folders = [resolveAppDir(appId), resolveAppDir(appId, 'main'), getAppContainerDir(appId)];
  const hasManifest = folders.some((folder) =>
    RUNTIME_MANIFEST_FILENAMES.some((name) => existsSync(join(folder, name))),
  );
  if (!hasManifest) return { action: getDeletedAppTombstone(appId) ? 'deleted' : 'install' };

  const installed = folders.map(readAppVersion).find((version) => version !== undefined);
  if (installed === undefined) return { action: 'skip', reason: 'installed version unreadable' };
  const versions = `preset ${presetVersion ?? 'unknown'}, installed ${installed}`;
  if (!presetVersion || !looseVersionGt(presetVersion, installed)) {
    return { action: 'skip', reason: `not newer (${versions})` };
  }
  if ((await wasEditedHere(appId)) || wasEditedInPlace(appId)) {
    return { action: 'preserve', reason: `edited (${versions})` };
  }
  if (await isUsersChoice(appId)) {
    return { action: 'preserve', reason: `changed or installed by the user (${versions})` };
  }
  return { action: 'upgrade', from: installed, to: presetVersion };
}

/** Whether a copy holds anything but what a preset or its updates have brought. */
async function isUsersChoice(appId: string): Promise<boolean> {
  for (const mode of ['branch', 'main'] as const) {
    const folder = resolveAppDir(appId, mode);
    const release = readRelease(folder);
    // Presets from before these records are judged by the other rules alone.
    if (!release) continue;
    if (!['preset', 'update'].includes(release.source)) return true;
    if (await holdsOwnWork(appId, mode)) return true;
  }
  return false;
}

/** Apps in the oldest layout were edited in place, without any record. */
function wasEditedInPlace(appId: string): boolean {
  const container = getAppContainerDir(appId);
  const [page, manifest] = ['index.html', 'manifest.v2.json'].map((name) =>
    statSync(join(container, name), { throwIfNoEntry: false }),
  );
  return Boolean(page && manifest && page.mtimeMs - manifest.mtimeMs > installWindowMs);
}
