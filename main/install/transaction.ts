// One install, whole or not at all: verify, stage, validate, decide, ask, then place.
import type {
  ArtifactReadyInput,
  DowngradeDecision,
  InstallDecision,
  InstallResult,
  StagedPackage,
} from '../../contracts/install/records.ts';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { inMainWindowLocale } from '../core/page-locale.ts';
import { createDnaDb, resolveInstallConflict, validateKivoPackage } from './engine-adapter.ts';
import { attempt, InstallFailure } from './failure.ts';
import { removeTree } from './file-tree.ts';
import type { InstallHooks } from './hooks.ts';
import type { PlacementRequest } from './new-copies.ts';
import { readLineage } from './package-record.ts';
import { placePackage, rollBack } from './placement.ts';
import { promptDowngrade, promptExternalRoots, resolveExternalRootForPrompt } from './prompts.ts';
import {
  enforceTargetManifestId,
  extractArtifact,
  readVerifiedArtifact,
  renameStagedApp,
} from './staging.ts';
import { createStagingDir } from './work-folders.ts';

interface InstallPolicy {
  placement: PlacementRequest;
  /** Whether a package of another lineage installs beside the app of the same id, not over it. */
  mayCoexist: boolean;
  isShippedPreset: boolean;
}

/** Presets that get their external folders without a question. Any package can claim such an id. */
const trustedPresetIds = ['app.local.rallyroom'];

/** Never throws. */
export async function installFromArtifact(
  input: ArtifactReadyInput,
  policy: InstallPolicy,
  hooks: InstallHooks,
): Promise<InstallResult> {
  let stagingDir: string | undefined;
  let appId: string | undefined;
  try {
    const bytes = await readVerifiedArtifact(input);
    stagingDir = await createStagingDir();
    await extractArtifact(bytes, stagingDir);
    await enforceTargetManifestId(stagingDir, input.targetAppId);
    const validated = await validateKivoPackage(stagingDir);
    appId = validated.app_id;

    const { pkg, decision } = await resolveIdentity(validated, policy, hooks);
    appId = pkg.app_id;
    await askUser(pkg, decision, policy, hooks);

    if (policy.placement.mode !== 'main' || policy.placement.refork) await stopAppWork(appId);
    return await withContainerLock(appId, async () => {
      // A newer version may have been installed while the user was being asked.
      const latest = await decide(pkg, false, hooks);
      if (latest.kind === 'downgrade' && decision.kind !== 'downgrade') {
        await confirmDowngrade(pkg, latest, hooks);
      }
      return placePackage(pkg, policy.placement, hooks);
    });
  } catch (error) {
    return await rollBack(error, hooks, appId);
  } finally {
    await attempt('removing the staging folder', () => stagingDir && removeTree(stagingDir));
  }
}

/** A package that coexists gets its new id and name, and is then compared with what has that id. */
async function resolveIdentity(
  pkg: StagedPackage,
  { mayCoexist }: InstallPolicy,
  hooks: InstallHooks,
): Promise<{ pkg: StagedPackage; decision: InstallDecision }> {
  const decision = await decide(pkg, mayCoexist, hooks);
  if (decision.kind !== 'coexist') return { pkg, decision };
  const name = pkg.name + (await inMainWindowLocale(decision.lineage_suffix));
  const renamed = { ...pkg, app_id: decision.new_app_id, name };
  await renameStagedApp(pkg.stagingDir, renamed.app_id, renamed.name);
  createDnaDb(renamed);
  const underNewId = await decide(renamed, false, hooks);
  return { pkg: renamed, decision: underNewId.kind === 'install_new' ? decision : underNewId };
}

async function decide(
  pkg: StagedPackage,
  comparesLineage: boolean,
  hooks: InstallHooks,
): Promise<InstallDecision> {
  const installed = (await hooks.listInstalled?.())?.find(({ app_id }) => app_id === pkg.app_id);
  const lineage = comparesLineage
    ? (readLineage(resolveAppDir(pkg.app_id)) ?? readLineage(resolveAppDir(pkg.app_id, 'main')))
    : undefined;
  return resolveInstallConflict(pkg, installed && { ...installed, lineage });
}

async function askUser(
  pkg: StagedPackage,
  decision: InstallDecision,
  { isShippedPreset }: InstallPolicy,
  hooks: InstallHooks,
): Promise<void> {
  const manifest = readAppV2Manifest(pkg.stagingDir);
  if (hooks.confirmPackage && !(await hooks.confirmPackage({ pkg, manifest, decision }))) {
    throw cancelled('the install');
  }
  if (decision.kind === 'downgrade') await confirmDowngrade(pkg, decision, hooks);

  const roots = (manifest?.external_roots ?? []).map(resolveExternalRootForPrompt);
  if (roots.length === 0 || (isShippedPreset && trustedPresetIds.includes(pkg.app_id))) return;
  if (!(await (hooks.confirmExternalRoots ?? promptExternalRoots)(pkg.name, roots))) {
    throw cancelled('access to external folders');
  }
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
