import { type AtomicMvFn, atomicMv, fsyncDir } from '../app-home/atomic-mv.ts';
import { withFolderLock } from '../app-home/container-lock.ts';
import { readMeta, setInProgressOp } from './meta.ts';
import type { MergeOpsDeps } from './ops.ts';
import {
  type BranchOpsLayout,
  executeClearOnly,
  exists,
  isSetAside,
  type RecoveryDecision,
} from './recovery.ts';
import { reforkBranch, setAsideIfExists } from './refork.ts';

class RecoveryManualError extends Error {
  override name = 'RecoveryManualError';
  readonly code = 'RECOVERY_MANUAL';
  readonly reason: string;

  constructor(reason: string) {
    super(`Manual recovery required: ${reason}`);
    this.reason = reason;
  }
}

/** Executes the decision of `planBootRecovery`. A copy that is in the way goes to the trash. */
export function executeRecovery(
  layout: BranchOpsLayout,
  decision: RecoveryDecision,
  deps: Pick<MergeOpsDeps, 'retryableMv' | 'runTrashGC'> = {},
): Promise<void> {
  return withFolderLock(layout.appPath, async () => {
    const move = deps.retryableMv ?? atomicMv;
    switch (decision.kind) {
      case 'idle':
        return;
      case 'clear':
        return executeClearOnly(layout, { fsyncParent: fsyncDir });
      case 'manual':
        throw new RecoveryManualError(decision.reason);
      case 'redo_merge':
        if (decision.fromStep === 2) await moveBranchToMain(layout, move);
        break;
      case 'redo_discard':
        break;
      default:
        throw new Error(
          `unreachable: unknown decision kind ${(decision as { kind: string }).kind}`,
        );
    }
    if (!(await exists(layout.mainPath))) {
      throw new RecoveryManualError(
        `${decision.kind} fromStep:${decision.fromStep} expected main/ at ${layout.mainPath} but it is missing`,
      );
    }
    await reforkBranch(layout, { move, ts: new Date().toISOString() });
    await deps.runTrashGC?.(layout.trashPath).catch(() => {});
  });
}

async function moveBranchToMain(layout: BranchOpsLayout, move: AtomicMvFn): Promise<void> {
  const { appPath, mainPath, branchPath } = layout;
  const meta = await readMeta(appPath);
  const op = meta?.in_progress_op;
  const isMainSetAside = op?.type === 'merge' && (await isSetAside(layout, op));
  const hasMain = await exists(mainPath);
  if (meta && meta.hasMain !== hasMain && !isMainSetAside) {
    throw new RecoveryManualError(
      `redo_merge fromStep:2 meta.hasMain (${meta.hasMain}) disagrees with pathExists(mainPath) (${hasMain}) at ${mainPath} — manual intervention required`,
    );
  }
  if (await exists(branchPath)) {
    // Record the step first, so that the next start knows this move may have happened.
    if (op?.type === 'merge' && op.step === 1) {
      await setInProgressOp(appPath, { ...op, step: 2 }, { fsyncParent: fsyncDir });
    }
    await setAsideIfExists(mainPath, 'main', layout, move);
    await move(branchPath, mainPath);
  } else if (!hasMain) {
    throw new RecoveryManualError(
      `redo_merge fromStep:2 found neither branch/ at ${branchPath} nor main/ at ${mainPath}`,
    );
  }
}
