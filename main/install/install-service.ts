// The one way to install an app: imports, presets, the CLI, the marketplace and updates all call it.
import type { ArtifactReadyInput, InstallResult } from '../../contracts/install/records.ts';
import type { LegacyBundle } from '../../contracts/ipc/package-transfer.ts';
import type { InstallHooks } from './hooks.ts';
import { buildInstallHooks } from './install-hooks.ts';
import { installLegacyBundle } from './legacy-bundle.ts';
import { choosePlacement, type PackageOrigin, type PlacementWishes } from './origin.ts';
import { validateArtifactRuntime } from './probe-artifact.ts';
import { installFromArtifact } from './transaction.ts';

export interface InstallRequest extends ArtifactReadyInput, PlacementWishes {
  origin: PackageOrigin;
  /** The standard ones by default. */
  hooks?: InstallHooks;
}

export const installService = { installArtifact, installLegacy, validateArtifactRuntime };

/** Never throws. */
function installArtifact(request: InstallRequest): Promise<InstallResult> {
  const { origin, hooks = standardHooksFor(origin) } = request;
  return installFromArtifact(
    request,
    { origin, placement: choosePlacement(origin, request) },
    hooks,
  );
}

/** The single-file package of older versions. Never throws. */
function installLegacy(
  bundle: LegacyBundle,
  origin: PackageOrigin,
  wishes?: PlacementWishes,
): Promise<InstallResult> {
  const policy = { origin, placement: choosePlacement(origin, wishes) };
  return installLegacyBundle(bundle, policy, standardHooksFor(origin));
}

/** The program's own packages need no questions. */
const standardHooksFor = (origin: PackageOrigin): InstallHooks =>
  origin === 'preset'
    ? { ...buildInstallHooks(() => true), confirmDowngrade: () => true }
    : buildInstallHooks();
