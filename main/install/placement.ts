// The second half of an install: the only part that changes the apps root.
import type { InstallResult, StagedPackage } from '../../contracts/install/records.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { executeRecovery } from '../app-branch/execute-recovery.ts';
import { planBootRecovery } from '../app-branch/recovery.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { restoreVisitorData } from '../app-home/visitor-data.ts';
import { ARCHIVED_APP_MARKER } from '../app-index/archive-marker.ts';
import { archiveInBackground } from './archive.ts';
import { ContainerSwap } from './container-swap.ts';
import { attempt, InstallFailure, toInstallError } from './failure.ts';
import type { InstallHooks, RollbackContext } from './hooks.ts';
import { buildCopiesFromLegacyRoot, listLegacyRootEntries } from './legacy-root.ts';
import {
  buildNewCopies,
  findPreviousDir,
  type Placement,
  type PlacementRequest,
  planPlacement,
} from './new-copies.ts';
import { settleLeftoverSwaps } from './recovery.ts';

/** Places a staged package or rolls back. The caller holds the container lock. Never throws. */
export async function placePackage(
  pkg: StagedPackage,
  request: PlacementRequest,
  hooks: InstallHooks,
  /** Throws if the user refuses to lose what the placement would replace. */
  confirmLoss: (placement: Placement) => Promise<void>,
): Promise<InstallResult> {
  const { app_id, registry_rev } = pkg;
  let swap: ContainerSwap | undefined;
  try {
    await settleContainer(app_id);
    const rootEntries = await listLegacyRootEntries(app_id);
    if (rootEntries.length > 0) {
      swap = await ContainerSwap.create(app_id);
      await buildCopiesFromLegacyRoot(app_id, rootEntries, swap.newDir);
      await swap.apply(app_id, rootEntries);
      await commit(swap);
    }

    const placement = await planPlacement(pkg, request);
    await confirmLoss(placement);
    const previousDir = await findPreviousDir(app_id, placement);
    const snapshot = await runHook('beforePlacement', () =>
      hooks.beforePlacement?.(pkg, previousDir),
    );
    swap = await ContainerSwap.create(app_id);
    await buildNewCopies(app_id, pkg.stagingDir, swap.newDir, placement);
    await swap.apply(app_id, [ARCHIVED_APP_MARKER], snapshot);

    const installDir = resolveAppDir(app_id, 'branch');
    const packageDir = resolveAppDir(app_id, placement.mode);
    const placed = { ...pkg, installDir, packageDir };
    await runHook('onInstalled', () => hooks.onInstalled?.(placed, snapshot));
    await commit(swap);
    await attempt("restoring the visitors' data", () => restoreVisitorData(app_id));
    await attempt('onCommitted hook', () => hooks.onCommitted?.(placed, snapshot));
    const { mode: installMode, branchFrom, release } = placement;
    const keepsOwnWork = installMode === 'main' && release && branchFrom !== 'package';
    const result = { ok: true, state: 'installed', app_id, registry_rev, installMode } as const;
    return { ...result, ...(keepsOwnWork && { keepsOwnWork }) };
  } catch (error) {
    return rollBack(error, hooks, app_id, swap);
  }
}

/** Finishes an install, merge or discard that failed half-way, so that it cannot undo this one. */
async function settleContainer(appId: string): Promise<void> {
  await settleLeftoverSwaps(appId);
  const layout = buildAppLayoutForBranchOps(appId);
  const decision = await planBootRecovery(layout);
  if (decision.kind === 'idle' || decision.kind === 'manual') return;
  await executeRecovery(layout, decision, buildMergeOpsDeps(appId));
}

async function commit(swap: ContainerSwap): Promise<void> {
  await swap.closeJournal();
  archiveInBackground(swap.containerName, () => swap.dispose());
}

async function runHook<T>(name: keyof InstallHooks, call: () => T): Promise<Awaited<T>> {
  try {
    return await call();
  } catch (error) {
    throw new InstallFailure('E_INTERNAL', `${name} hook failed: ${messageOf(error)}`);
  }
}

/** Ends a failed install. If the files cannot be restored now, the journal stays for the next start. */
export async function rollBack(
  cause: unknown,
  hooks: InstallHooks,
  appId: string | undefined,
  swap?: ContainerSwap,
): Promise<InstallResult> {
  const error = toInstallError(cause);
  const context: RollbackContext = { restoredExistingInstall: false };
  const isRestored = await attempt('restoring the previous version', async () => {
    const journal = await swap?.readJournal();
    if (!swap || !journal) return;
    context.snapshot = journal.snapshot;
    context.restoredExistingInstall = await swap.undo(journal);
  });
  if (!isRestored) error.message += ' (the previous version will be restored at the next start)';
  await attempt('onRolledBack hook', () => hooks.onRolledBack?.(appId, error, context));
  if (swap && isRestored) {
    await attempt('cleaning up', () => swap.closeJournal().then(() => swap.dispose()));
  }
  return { ok: false, state: 'rollback_done', ...(appId && { app_id: appId }), error };
}
