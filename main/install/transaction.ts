// One install, whole or not at all: verify, stage, validate, decide, ask, then place.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type {
  ArtifactReadyInput,
  DowngradeDecision,
  InstallDecision,
  InstallResult,
  StagedPackage,
} from '../../contracts/install/records.ts';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { findAnswer, REACHES_FOLDERS, storeAnswer } from '../app-access/answers.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { inMainWindowLocale } from '../core/page-locale.ts';
import { createDnaDb, resolveInstallConflict, validateKivoPackage } from './engine-adapter.ts';
import { attempt, InstallFailure } from './failure.ts';
import { removeTree } from './file-tree.ts';
import type { InstallHooks } from './hooks.ts';
import { type Placement, type PlacementRequest, planPlacement } from './new-copies.ts';
import { readAnyManifest } from './package-record.ts';
import { placePackage, rollBack } from './placement.ts';
import {
  promptDowngrade,
  promptExternalRoots,
  promptReplacement,
  promptSameApp,
  resolveExternalRootForPrompt,
} from './prompts.ts';
import {
  findInstalledApp,
  idBeside,
  isDataOfAnother,
  lineageOfInstalled,
  relateToInstalled,
} from './same-id.ts';
import {
  enforceTargetManifestId,
  extractArtifact,
  leadToEntryPage,
  readVerifiedArtifact,
  renameStagedApp,
} from './staging.ts';
import { createStagingDir } from './work-folders.ts';

export interface InstallPolicy {
  placement: PlacementRequest;
  /** Whether a package of another lineage installs beside the app of the same id, not over it. */
  mayCoexist: boolean;
  /** Whether the user is asked about an app of the same id if the lineages cannot tell. */
  asksWhetherSame: boolean;
  isShippedPreset: boolean;
}

/** Presets that get their external folders without a question. Any package can claim such an id. */
const trustedPresetIds = ['app.local.rallyroom'];

/** Never throws. */
export const installFromArtifact = (
  input: ArtifactReadyInput,
  policy: InstallPolicy,
  hooks: InstallHooks,
): Promise<InstallResult> =>
  installStaged(policy, hooks, async (createFolder) => {
    const bytes = await readVerifiedArtifact(input);
    const stagingDir = await createFolder();
    await extractArtifact(bytes, stagingDir);
    await enforceTargetManifestId(stagingDir, input.targetAppId);
    const validated = await keepShortId(await validateKivoPackage(stagingDir), input.targetAppId);
    await leadToEntryPage(stagingDir);
    return validated;
  });

/** Never throws. */
export async function installStaged(
  policy: InstallPolicy,
  hooks: InstallHooks,
  stage: (createFolder: () => Promise<string>) => Promise<StagedPackage>,
): Promise<InstallResult> {
  let stagingDir: string | undefined;
  let appId: string | undefined;
  try {
    const staged = await stage(async () => {
      stagingDir = await createStagingDir();
      return stagingDir;
    });
    appId = staged.app_id;

    const { pkg, decision } = await resolveIdentity(staged, policy, hooks);
    appId = pkg.app_id;
    const mayReachFolders = await askUser(pkg, decision, policy, hooks);
    const confirmLoss = askOnceAboutLosses(pkg, policy, hooks);
    await confirmLoss(await planPlacement(pkg, policy.placement));

    await stopAppWork(appId, 'install');
    const result = await withContainerLock(appId, async () => {
      // A newer version may have been installed while the user was being asked.
      const latest = await decide(pkg, false, hooks);
      if (latest.kind === 'downgrade' && decision.kind !== 'downgrade') {
        await confirmDowngrade(pkg, latest, hooks);
      }
      return placePackage(pkg, policy.placement, hooks, confirmLoss);
    });
    if (result.ok && mayReachFolders) {
      storeAnswer(appId, REACHES_FOLDERS, true, resolveAppDir(appId, result.installMode));
    }
    return result;
  } catch (error) {
    return await rollBack(error, hooks, appId);
  } finally {
    await attempt('removing the staging folder', () => stagingDir && removeTree(stagingDir));
  }
}

/** An app of an older version may have a short id. It keeps that one, since its data are stored under it. */
async function keepShortId(pkg: StagedPackage, targetAppId = ''): Promise<StagedPackage> {
  const id = targetAppId.trim();
  const isShort = id !== '' && id !== pkg.app_id && normalizeV2IdToV1AppId(id) === pkg.app_id;
  if (!isShort || !findInstalledApp(id)) return pkg;
  return renamePackage(pkg, { app_id: id });
}

/** A package that coexists gets its new id and name, and is then compared with what has that id. */
async function resolveIdentity(
  pkg: StagedPackage,
  policy: InstallPolicy,
  hooks: InstallHooks,
): Promise<{ pkg: StagedPackage; decision: InstallDecision }> {
  const decision = await decide(pkg, policy.mayCoexist, hooks);
  const identity = await findNewIdentity(pkg, decision, policy, hooks);
  if (!identity) return { pkg, decision };
  const renamed = await renamePackage(pkg, identity);
  const underNewId = await decide(renamed, false, hooks);
  const isFirst = underNewId.kind === 'install_new' && decision.kind === 'coexist';
  return { pkg: renamed, decision: isFirst ? decision : underNewId };
}

async function renamePackage(
  pkg: StagedPackage,
  identity: { app_id: string; name?: string },
): Promise<StagedPackage> {
  const renamed = { ...pkg, ...identity };
  await renameStagedApp(pkg.stagingDir, identity.app_id, identity.name);
  // A single-file package has none.
  if (existsSync(join(pkg.stagingDir, 'dna.db'))) createDnaDb(renamed);
  return renamed;
}

/** Undefined if the package can keep its id. */
async function findNewIdentity(
  pkg: StagedPackage,
  decision: InstallDecision,
  { mayCoexist, asksWhetherSame, isShippedPreset }: InstallPolicy,
  hooks: InstallHooks,
): Promise<{ app_id: string; name?: string } | undefined> {
  if (decision.kind === 'coexist') {
    const name = pkg.name + (await inMainWindowLocale(decision.lineage_suffix));
    return { app_id: decision.new_app_id, name };
  }
  if (mayCoexist && !isShippedPreset && isDataOfAnother(toIncoming(pkg))) {
    return { app_id: idBeside(toIncoming(pkg)) };
  }
  const app_id = asksWhetherSame ? await findIdBeside(pkg, hooks) : undefined;
  return app_id ? { app_id } : undefined;
}

/** Undefined if the package is a version of the app that has its id, or if no app has it. */
async function findIdBeside(pkg: StagedPackage, hooks: InstallHooks): Promise<string | undefined> {
  const incoming = toIncoming(pkg);
  const relation = relateToInstalled(incoming);
  if (relation.kind === 'new' || relation.kind === 'same') return undefined;
  if (relation.kind === 'unclear') {
    const answer = await (hooks.confirmSameApp ?? promptSameApp)(pkg, relation.installed);
    if (answer === 'cancel') throw cancelled('the install');
    if (answer === 'same') return undefined;
  }
  return idBeside(incoming);
}

const toIncoming = ({ app_id: appId, lineage, stagingDir }: StagedPackage) => ({
  appId,
  lineage,
  manifest: readAnyManifest(stagingDir) ?? {},
});

async function decide(
  pkg: StagedPackage,
  comparesLineage: boolean,
  hooks: InstallHooks,
): Promise<InstallDecision> {
  const { app_id } = pkg;
  const known = (await hooks.listInstalled?.())?.find((one) => one.app_id === app_id);
  // An app that the user has made need not be in the index.
  const onDisk = known ? undefined : findInstalledApp(app_id);
  const installed = known ?? (onDisk && { app_id, app_version: onDisk.version });
  const lineage = comparesLineage ? lineageOfInstalled(app_id) : undefined;
  return resolveInstallConflict(pkg, installed && { ...installed, lineage });
}

/** Asks before the user's own work is replaced, and again only if something else would be lost. */
function askOnceAboutLosses(pkg: StagedPackage, policy: InstallPolicy, hooks: InstallHooks) {
  const agreed = new Set<Placement['loses']>([undefined]);
  return async ({ loses }: Placement): Promise<void> => {
    if (!loses || agreed.has(loses)) return;
    const ask = hooks.confirmReplacement ?? promptReplacement;
    if (policy.isShippedPreset || !(await ask(pkg, loses))) {
      throw cancelled('replacing their own changes');
    }
    agreed.add(loses);
  };
}

/** Returns whether the user has agreed to the folders outside its own that the package names. */
async function askUser(
  pkg: StagedPackage,
  decision: InstallDecision,
  { isShippedPreset }: InstallPolicy,
  hooks: InstallHooks,
): Promise<boolean> {
  const manifest = readAppV2Manifest(pkg.stagingDir);
  if (hooks.confirmPackage && !(await hooks.confirmPackage({ pkg, manifest, decision }))) {
    throw cancelled('the install');
  }
  if (decision.kind === 'downgrade') await confirmDowngrade(pkg, decision, hooks);

  const roots = (manifest?.external_roots ?? []).map(resolveExternalRootForPrompt);
  if (roots.length === 0) return false;
  if (isShippedPreset && trustedPresetIds.includes(pkg.app_id)) return true;
  if (findAnswer(pkg.app_id, REACHES_FOLDERS, pkg.stagingDir)) return true;
  if (!(await (hooks.confirmExternalRoots ?? promptExternalRoots)(pkg.name, roots))) {
    throw cancelled('access to external folders');
  }
  return true;
}

async function confirmDowngrade(
  pkg: StagedPackage,
  decision: DowngradeDecision,
  hooks: InstallHooks,
): Promise<void> {
  const isConfirmed = await (hooks.confirmDowngrade?.(decision) ?? promptDowngrade(decision, pkg));
  if (!isConfirmed) throw cancelled('the downgrade');
}

function cancelled(what: string): InstallFailure {
  return new InstallFailure('E_CONFLICT_USER_CANCEL', `the user declined ${what}`);
}
