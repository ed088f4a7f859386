// The one way to install an app: imports, presets, the CLI, the marketplace and updates all call it.
import type { ArtifactReadyInput, InstallResult } from '../../contracts/install/records.ts';
import type { InstallHooks } from './hooks.ts';
import { buildInstallHooks } from './install-hooks.ts';
import { installLegacyBundle, type LegacyBundle } from './legacy-bundle.ts';
import type { PlacementRequest } from './new-copies.ts';
import { validateArtifactRuntime } from './probe-artifact.ts';
import { installFromArtifact } from './transaction.ts';

export interface InstallRequest extends ArtifactReadyInput {
  operation: 'manual-import' | 'marketplace' | 'update' | 'create';
  /** The standard ones by default. */
  hooks?: InstallHooks;
  /** Only for packages that ship with the program. */
  isShippedPreset?: boolean;
}

export const installService = { installArtifact, installLegacy, validateArtifactRuntime };

/** Never throws. */
function installArtifact(request: InstallRequest): Promise<InstallResult> {
  const { operation, hooks = buildInstallHooks(), isShippedPreset = false } = request;
  // An update or a CLI build names the very app that it replaces.
  const mayCoexist = operation === 'manual-import' || operation === 'marketplace';
  const policy = { placement: choosePlacement(request), mayCoexist, isShippedPreset };
  return installFromArtifact(request, policy, hooks);
}

function choosePlacement(request: InstallRequest): PlacementRequest {
  const { operation, installMode, reforkBranchFromMain } = request;
  const isRelease = operation === 'update' || operation === 'marketplace';
  if (installMode) {
    const refork = reforkBranchFromMain ?? (isRelease ? 'if-unedited' : false);
    return { mode: installMode, refork };
  }
  // An unedited app runs from its main copy, so a new release must go there to be seen.
  return isRelease
    ? { mode: 'stable-if-any', refork: 'if-unedited' }
    : { mode: 'branch', refork: false };
}

async function installLegacy(
  bundle: LegacyBundle,
): Promise<{ ok: true } | { ok: false; error: string }> {
  const result = await installLegacyBundle(bundle, buildInstallHooks());
  return result.ok ? { ok: true } : { ok: false, error: result.error.message };
}
