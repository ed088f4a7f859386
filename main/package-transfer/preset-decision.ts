// Decides what seeding does with one preset. It never replaces an app that was edited or whose
// version it cannot read, and never brings back one that the user deleted.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import {
  RUNTIME_MANIFEST_FILENAMES,
  readAppVersion,
} from '../../contracts/package/app-dir-reader.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { getAppContainerDir, resolveAppDir, resolveAppLogPath } from '../app-home/app-paths.ts';
import { getDeletedAppTombstone } from '../app-index/tombstones.ts';

type PresetUpgradeDecision =
  /** In both cases the container holds no app, at most leftovers such as logs. */
  | { action: 'install' | 'deleted' }
  | { action: 'upgrade'; from: string; to: string }
  | { action: 'skip' | 'preserve'; reason: string };

/** The files that one install writes are never further apart than this. */
const installWindowMs = 5 * 60_000;

export function decideUpgrade(appId: string, presetVersion?: string): PresetUpgradeDecision {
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
  if (hasUserModifications(appId)) return { action: 'preserve', reason: `edited (${versions})` };
  return { action: 'upgrade', from: installed, to: presetVersion };
}

function hasUserModifications(appId: string): boolean {
  const container = getAppContainerDir(appId);
  const stat = (path: string) => statSync(path, { throwIfNoEntry: false });
  if (stat(resolveAppLogPath(appId, 'rev-log'))?.size) return true;

  // Edits through the CLI bridge bypass the revision log and only raise this counter.
  const cliRev = join(container, '.cli-rev');
  if (existsSync(cliRev) && Number.parseInt(readFileSync(cliRev, 'utf8'), 10) > 0) return true;

  // Apps in the oldest layout were edited in place, without any record.
  const page = stat(join(container, 'index.html'));
  const manifest = stat(join(container, 'manifest.v2.json'));
  return Boolean(page && manifest && page.mtimeMs - manifest.mtimeMs > installWindowMs);
}
