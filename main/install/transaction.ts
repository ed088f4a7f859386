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
import { readAppV2Manifest, readAppVersion } from '../../contracts/package/app-dir-reader.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import {
  coexistingSuffix,
  isCoexistingId,
  originalName,
} from '../../contracts/publish/install-decision.ts';
import { textOrUndefined } from '../../contracts/records.ts';
import { findAnswer, REACHES_FOLDERS, storeAnswer } from '../app-access/answers.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { continueLineage } from '../app-index/lineage.ts';
import { describeLeftData } from '../app-index/tombstones.ts';
import { inMainWindowLocale } from '../core/page-locale.ts';
import { createDnaDb, resolveInstallConflict, validateKivoPackage } from './engine-adapter.ts';
import { attempt, InstallFailure } from './failure.ts';
import { removeTree } from './file-tree.ts';
import type { InstallHooks } from './hooks.ts';
import { type Placement, type PlacementRequest, planPlacement } from './new-copies.ts';
import type { PackageOrigin } from './origin.ts';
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
  describeIncoming,
  findInstalledApp,
  hasNameOf,
  idBeside,
  isDataOfAnotherThan,
  type Relation,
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
  origin: PackageOrigin;
  placement: PlacementRequest;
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
    const declared_id = textOrUndefined(readAnyManifest(stagingDir)?.app_id);
    await enforceTargetManifestId(stagingDir, input.targetAppId);
    const validated = await keepShortId(await validateKivoPackage(stagingDir), input.targetAppId);
    await leadToEntryPage(stagingDir);
    return { ...validated, declared_id };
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

    const pkg = await settleIdentity(staged, policy.origin, hooks);
    appId = pkg.app_id;
    const decision = await decide(pkg, policy, hooks);
    const mayReachFolders = await askUser(pkg, decision, policy, hooks);
    const confirmLoss = askOnceAboutLosses(pkg, policy, hooks);
    await confirmLoss(await planPlacement(pkg, policy.placement));

    await stopAppWork(appId, 'install');
    const result = await withContainerLock(appId, async () => {
      // A newer version may have been installed while the user was being asked.
      const latest = await decide(pkg, policy, hooks);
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
  return rename(pkg, id);
}

async function rename(
  pkg: StagedPackage,
  app_id: string,
  changeName = (name: string) => name,
): Promise<StagedPackage> {
  const renamed = { ...pkg, app_id, name: changeName(pkg.name) };
  await renameStagedApp(pkg.stagingDir, app_id, changeName);
  // A single-file package has none.
  if (existsSync(join(pkg.stagingDir, 'dna.db'))) createDnaDb(renamed);
  return renamed;
}

/** Gives the package the id, the lineage and the name that the app will have. */
async function settleIdentity(
  staged: StagedPackage,
  origin: PackageOrigin,
  hooks: InstallHooks,
): Promise<StagedPackage> {
  const { stagingDir, declared_id = staged.app_id } = staged;
  const manifest = readAnyManifest(stagingDir) ?? {};
  const isOwnWork = origin === 'own';
  // All but imports name the very app that they replace.
  const id = origin === 'import' ? await chooseId(staged, manifest, hooks) : staged.app_id;
  if (isOwnWork && isDataOfAnotherThan({ appId: id, manifest, lineage: staged.lineage })) {
    throw new InstallFailure('E_VALIDATION', describeLeftData(id));
  }
  const lineage = (await continueLineage(stagingDir, id, { isOwnWork })) ?? staged.lineage;
  const settled = { ...staged, lineage };
  if (lineage && isCoexistingId(staged.app_id, id)) {
    return rename(settled, id, (name) => originalName(name, lineage));
  }
  const hasNamesake = !isOwnWork && id !== declared_id && hasNameOf(declared_id, manifest);
  const suffix = hasNamesake ? await inMainWindowLocale(coexistingSuffix(lineage ?? '')) : '';
  if (id === staged.app_id && lineage === staged.lineage && !suffix) return staged;
  return rename(settled, id, (name) => name + suffix);
}

async function chooseId(
  pkg: StagedPackage,
  manifest: Record<string, unknown>,
  hooks: InstallHooks,
): Promise<string> {
  const incoming = describeIncoming(pkg.app_id, manifest, pkg.lineage);
  const { appId } = incoming;
  const isSame = await isSameApp({ ...pkg, app_id: appId }, relateToInstalled(incoming), hooks);
  return isSame ? appId : idBeside(incoming);
}

/** Whether the package may take the place and the data of the app that has its id. */
async function isSameApp(
  pkg: StagedPackage,
  relation: Relation,
  hooks: InstallHooks,
): Promise<boolean> {
  switch (relation.kind) {
    case 'new':
      return true;
    case 'same':
      return relation.installed.appId === pkg.app_id;
    case 'other':
      return false;
    case 'unclear': {
      const answer = await (hooks.confirmSameApp ?? promptSameApp)(pkg, relation.installed);
      if (answer === 'cancel') throw cancelled('the install');
      return answer === 'same';
    }
  }
}

/** By now, the app that has the package's id is an earlier version of it. */
async function decide(
  pkg: StagedPackage,
  { placement }: InstallPolicy,
  hooks: InstallHooks,
): Promise<InstallDecision> {
  const { app_id, lineage } = pkg;
  // A release leaves alone what the user's agents have made of the branch copy, and their number for it.
  const replaced = resolveAppRuntimeDirPath(
    app_id,
    placement.mode === 'branch' ? 'branch' : 'main',
  );
  // The index learns of a new version only from installs, not from the user's edits and releases.
  const app_version =
    (replaced && readAppVersion(replaced)) ||
    (await hooks.listInstalled?.())?.find((one) => one.app_id === app_id)?.app_version;
  return resolveInstallConflict(pkg, app_version ? { app_id, app_version, lineage } : undefined);
}

/** Asks before the user's own work is replaced, and again only if something else would be lost. */
function askOnceAboutLosses(pkg: StagedPackage, policy: InstallPolicy, hooks: InstallHooks) {
  const agreed = new Set<Placement['loses']>([undefined]);
  return async ({ loses }: Placement): Promise<void> => {
    if (!loses || agreed.has(loses)) return;
    const ask = hooks.confirmReplacement ?? promptReplacement;
    if (policy.origin === 'preset' || !(await ask(pkg, loses))) {
      throw cancelled('replacing their own changes');
    }
    agreed.add(loses);
  };
}

/** Returns whether the user has agreed to the folders outside its own that the package names. */
async function askUser(
  pkg: StagedPackage,
  decision: InstallDecision,
  { origin }: InstallPolicy,
  hooks: InstallHooks,
): Promise<boolean> {
  const manifest = readAppV2Manifest(pkg.stagingDir);
  if (hooks.confirmPackage && !(await hooks.confirmPackage({ pkg, manifest, decision }))) {
    throw cancelled('the install');
  }
  if (decision.kind === 'downgrade') await confirmDowngrade(pkg, decision, hooks);

  const roots = (manifest?.external_roots ?? []).map(resolveExternalRootForPrompt);
  if (roots.length === 0) return false;
  if (origin === 'preset' && trustedPresetIds.includes(pkg.app_id)) return true;
  const answer = findAnswer(pkg.app_id, REACHES_FOLDERS, pkg.stagingDir);
  // Who installs an app anew may have changed their mind. A change of the app doesn't ask again.
  const mayAskAgain = origin === 'import' || origin === 'marketplace';
  if (answer || (answer === false && !mayAskAgain)) return answer;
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
