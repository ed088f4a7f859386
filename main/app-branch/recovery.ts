// Plans the recovery of an interrupted merge or discard. Each move records its destination in the
// marker before it starts, so the folders show which moves were completed.
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type AppMeta,
  clearInProgressOp,
  type FsyncParentFn,
  type InProgressOp,
  loadMeta,
} from './meta.ts';

/** The absolute paths of one container. */
export interface BranchOpsLayout {
  appPath: string;
  mainPath: string;
  branchPath: string;
  trashPath: string;
}

export type RecoveryDecision =
  | { kind: 'idle' }
  /** Nothing has moved: removing the marker is enough. */
  | { kind: 'clear' }
  /** 2: `branch/` is still to become `main/`. 3: only the new branch copy is missing. */
  | { kind: 'redo_merge'; fromStep: 2 | 3 }
  | { kind: 'redo_discard'; fromStep: 2 }
  /** The folders contradict the marker in a way no crash can cause; needs manual intervention. */
  | { kind: 'manual'; reason: string };

interface ExecuteClearOnlyOpts {
  fsyncParent?: FsyncParentFn;
}

/** Which of a container's folders exist; `setAside` is the trash entry named by the marker. */
interface Found {
  main: boolean;
  branch: boolean;
  setAside: boolean;
}

/** Read-only; never throws. */
export async function planBootRecovery(layout: BranchOpsLayout): Promise<RecoveryDecision> {
  const { appPath } = layout;
  try {
    const meta = await loadMeta(appPath);
    if (!meta) return manual(`meta.json missing or corrupt at ${appPath}`);
    return await inspectRecovery(layout, meta);
  } catch (error) {
    return manual(`failed to read meta.json at ${appPath}: ${(error as Error).message}`);
  }
}

export async function inspectRecovery(
  layout: BranchOpsLayout,
  meta: AppMeta,
): Promise<RecoveryDecision> {
  const op = meta.in_progress_op;
  if (!op) return { kind: 'idle' };
  try {
    const found = {
      main: await exists(layout.mainPath),
      branch: await exists(layout.branchPath),
      setAside: await isSetAside(layout, op),
    };
    return op.type === 'merge'
      ? decideMerge(op, found, meta.hasMain, layout)
      : decideDiscard(op, found, layout);
  } catch (error) {
    const reason = (error as Error).message;
    return manual(`inspectRecovery fs probe failed at ${layout.appPath}: ${reason}`);
  }
}

/** Only after the decision "clear": otherwise the copies would stay half merged. */
export async function executeClearOnly(
  layout: BranchOpsLayout,
  options: ExecuteClearOnlyOpts = {},
): Promise<void> {
  await clearInProgressOp(layout.appPath, options);
}

function decideMerge(
  op: InProgressOp & { type: 'merge' },
  found: Found,
  hasMain: boolean,
  layout: BranchOpsLayout,
): RecoveryDecision {
  // No trash name means the app's first merge: there was no stable copy to set aside.
  const isFirst = op.oldMainTrashName === undefined;
  if (op.step === 3) {
    if (found.main) return { kind: 'redo_merge', fromStep: 3 };
  } else if (found.setAside || (isFirst && op.step === 2)) {
    // At step 1 an existing `main/` cannot come from the merge: a later install created it.
    if (found.main && found.branch && op.step === 1) return { kind: 'clear' };
    // A `branch/` beside the merged `main/` was made after the merge had stopped.
    if (found.main) return { kind: 'redo_merge', fromStep: 3 };
    if (found.branch && (found.setAside || !hasMain)) return { kind: 'redo_merge', fromStep: 2 };
  } else if (op.step === 1) {
    if (found.main || (isFirst && !hasMain && found.branch)) return { kind: 'clear' };
  }
  return manual(`merge step=${op.step} ${findMergeBlocker(op, found, layout)}`);
}

function findMergeBlocker(
  { step, oldMainTrashName: name }: InProgressOp & { type: 'merge' },
  found: Found,
  { mainPath, branchPath, trashPath }: BranchOpsLayout,
): string {
  if (found.setAside) return `expected branch/ at ${branchPath} but it is missing`;
  if (step !== 2) return `expected main/ at ${mainPath} but it is missing`;
  if (!isSafeTrashName(name)) return 'missing oldMainTrashName in meta.in_progress_op';
  const entry = join(trashPath, name);
  return found.branch
    ? `expected trash entry at ${entry} but it is missing`
    : `expected both ${entry} and ${branchPath} but neither exists`;
}

function decideDiscard(
  op: InProgressOp & { type: 'discard' },
  found: Found,
  { branchPath, trashPath }: BranchOpsLayout,
): RecoveryDecision {
  const name = op.oldBranchTrashName;
  const redo: RecoveryDecision = { kind: 'redo_discard', fromStep: 2 };
  // No trash name means there was no branch copy to set aside.
  if (found.setAside || (name === undefined && !found.branch && found.main)) return redo;
  if (op.step === 1) {
    return found.branch
      ? { kind: 'clear' }
      : manual(`discard step=1 expected branch/ at ${branchPath} but it is missing`);
  }
  if (!isSafeTrashName(name)) {
    return manual('discard step=2 missing oldBranchTrashName in meta.in_progress_op');
  }
  return manual(
    `discard step=2 expected trash entry at ${join(trashPath, name)} but it is missing`,
  );
}

/** Whether the copy that the operation replaces is in the trash. */
export async function isSetAside(
  { trashPath }: BranchOpsLayout,
  op: InProgressOp,
): Promise<boolean> {
  const name = op.type === 'merge' ? op.oldMainTrashName : op.oldBranchTrashName;
  return isSafeTrashName(name) && (await exists(join(trashPath, name)));
}

/** `meta.json` may have been tampered with: its names must not point outside the trash. */
function isSafeTrashName(name: unknown): name is string {
  return typeof name === 'string' && /^[A-Za-z0-9._-]{1,255}$/.test(name) && !name.includes('..');
}

export async function exists(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false;
    throw error;
  }
}

function manual(reason: string): RecoveryDecision {
  return { kind: 'manual', reason };
}
