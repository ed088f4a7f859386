// The user's answers about rights that a declaration alone doesn't give: those marked
// `preventBatchGrant`, and what an app ships that runs with the user's rights.
import { toCapabilityName } from '../../contracts/capabilities/legacy-permissions.ts';
import { cleanName } from '../../contracts/manifest/clean-names.ts';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { originalIdOf } from '../app-home/trial-copies.ts';
import { spellingsOf, storedIdOf } from './allowed-capabilities.ts';
import { getAppPermissions } from './permission-store.ts';

export const RUNS_PROGRAMS = 'host.process.spawn';
export const REACHES_FOLDERS = 'host.fs.external';
/**
 * Each of them lets an app run programs with the user's rights, so an answer about one counts for those
 * that the user has not decided on.
 */
export const programRights = [
  RUNS_PROGRAMS,
  ...['host.process.stream', 'host.process.daemon', 'kivoagent_invoke'],
];

/** Undefined if the user was never asked, or has agreed to other folders than the app names now. */
export function findAnswer(
  appId: string,
  right: string,
  folder = servedFolderOf(appId),
): boolean | undefined {
  const covers = coverageOf(right, folder);
  const findOwn = (name: string) => {
    const answers = spellingsOf(name).map((spelling) =>
      getAppPermissions().findDecision(storedIdOf(appId), spelling, covers),
    );
    return answers.includes(false) ? false : answers.includes(true) || undefined;
  };
  const own = findOwn(right);
  if (own !== undefined || !programRights.includes(right)) return own;
  const others = programRights.map(findOwn);
  return others.includes(true) || (others.includes(false) ? false : undefined);
}

export const storeAnswer = (
  appId: string,
  right: string,
  isYes: boolean,
  folder = servedFolderOf(appId),
) => getAppPermissions().set(storedIdOf(appId), right, isYes, coverageOf(right, folder));

const servedFolderOf = (appId: string) =>
  resolveAppRuntimeDirPath(originalIdOf(appId)) ?? undefined;

function coverageOf(right: string, folder: string | undefined): string | undefined {
  if (toCapabilityName(right) !== REACHES_FOLDERS || !folder) return undefined;
  return JSON.stringify(readAppV2Manifest(folder)?.external_roots);
}

/** The folders outside its own that an app names, for the question. */
export function listOutsideFolders(appId: string, right: string): string[] {
  const folder = right === REACHES_FOLDERS && servedFolderOf(appId);
  const roots = (folder && readAppV2Manifest(folder)?.external_roots) || [];
  const paths = roots.flatMap(({ env, default: path }) => (env && process.env[env]) || path || []);
  return paths.map(cleanName);
}
