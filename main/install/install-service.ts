// The one way to install an app: imports, presets, the CLI, the marketplace and updates all call it.
import type { ArtifactReadyInput, InstallResult } from '../../contracts/install/records.ts';
import type { LegacyBundle } from '../../contracts/ipc/package-transfer.ts';
import type { Release } from '../app-branch/release-record.ts';
import type { InstallHooks } from './hooks.ts';
import { buildInstallHooks } from './install-hooks.ts';
import { installLegacyBundle } from './legacy-bundle.ts';
import type { PlacementRequest } from './new-copies.ts';
import { validateArtifactRuntime } from './probe-artifact.ts';
import { installFromArtifact } from './transaction.ts';

export interface InstallRequest extends ArtifactReadyInput {
  operation: 'manual-import' | 'marketplace' | 'update' | 'create';
  /** The standard ones by default. */
  hooks?: InstallHooks;
  /** Only for packages that ship with the program. */
  isShippedPreset?: boolean;
  /** The user's own agents have made the package, so it continues the app that it replaces. */
  isOwnWork?: boolean;
  /** The number and id of the release, if they aren't in the package's manifest. */
  release?: { version: string; releaseId?: string | undefined } | undefined;
}

export const installService = { installArtifact, installLegacy, validateArtifactRuntime };

/** Never throws. */
function installArtifact(request: InstallRequest): Promise<InstallResult> {
  const { operation, isShippedPreset = false } = request;
  const { hooks = buildInstallHooks(isShippedPreset ? () => true : undefined) } = request;
  const policy = {
    placement: choosePlacement(request),
    // An update or a CLI build names the very app that it replaces.
    mayCoexist: operation === 'manual-import' || operation === 'marketplace',
    asksWhetherSame: operation === 'manual-import' && !isShippedPreset,
    isShippedPreset,
  };
  return installFromArtifact(request, policy, hooks);
}

function choosePlacement(request: InstallRequest): PlacementRequest {
  const { operation, installMode, reforkBranchFromMain = false, release } = request;
  const source = findReleaseSource(request);
  // An unedited app runs from its main copy, so a new release must go there to be seen.
  const isUpdate = operation === 'update' || operation === 'marketplace';
  return {
    mode: installMode ?? (isUpdate ? 'stable-if-any' : 'branch'),
    refork: reforkBranchFromMain,
    release: source && { source, ...release },
  };
}

function findReleaseSource(request: InstallRequest): Release['source'] | undefined {
  const { operation, isShippedPreset, isOwnWork } = request;
  if (isOwnWork || operation === 'create') return undefined;
  if (operation !== 'manual-import') return operation;
  return isShippedPreset ? 'preset' : 'import';
}

/** The single-file package of older versions. Never throws. */
function installLegacy(
  bundle: LegacyBundle,
  { isShippedPreset = false } = {},
): Promise<InstallResult> {
  const placement: PlacementRequest = isShippedPreset
    ? { mode: 'main', release: { source: 'preset' } }
    : { mode: 'branch', release: { source: 'import' } };
  const asks = !isShippedPreset;
  const policy = { placement, isShippedPreset, mayCoexist: asks, asksWhetherSame: asks };
  const hooks = buildInstallHooks();
  return installLegacyBundle(
    bundle,
    policy,
    asks ? hooks : { ...hooks, confirmDowngrade: () => true },
  );
}
