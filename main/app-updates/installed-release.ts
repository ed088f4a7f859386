// A merge or an import can bring another release into an app's main copy than the one on record.
import type { AppUpdateState } from '../../contracts/install/update-state.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { readRelease } from '../../contracts/package/release.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { readAppUpdateState, recordRelease } from './update-store.ts';

/**
 * The app's record, corrected to the release that its main copy really began as. A newer one that the
 * user has imported counts too, even before it is merged: nothing older is an update then. And who
 * imports an older one, such as a friend's improved copy, isn't offered what it has replaced.
 */
export function readCurrentUpdateState(userDataDir: string, appId: string): AppUpdateState | null {
  const state = readAppUpdateState(userDataDir, appId);
  const folder = state && resolveAppRuntimeDirPath(appId, 'main');
  if (!folder) return state;
  const [main, branch] = [readRelease(folder), readRelease(resolveAppDir(appId))];
  const isNewerImport =
    branch?.source === 'import' &&
    looseVersionGt(branch.version, main?.version ?? state.installed_version);
  const release = isNewerImport ? branch : main;
  if (!release) return state;
  const { version: installed_version, releaseId } = release;
  const source = state.update_source;
  const isOtherRelease =
    source.type === 'marketplace' && releaseId !== undefined && releaseId !== source.release_id;
  if (installed_version === state.installed_version && !isOtherRelease) return state;
  const update_source = isOtherRelease ? { ...source, release_id: releaseId } : source;
  const isStepBack =
    release.source === 'import' && looseVersionGt(state.installed_version, installed_version);
  const skipped_version = isStepBack ? state.installed_version : state.skipped_version;
  const correction = { installed_version, update_source, skipped_version };
  recordRelease(userDataDir, appId, correction);
  return { ...state, ...correction };
}
