import { call, switchMode } from './rows.ts';

/** Which copy of an app is meant; the values are the names of the copies' folders. */
export type AppMode = 'main' | 'branch';

/**
 * `dirty`: the branch copy holds edits. `stale`: it holds none, but the stable copy has moved on.
 * `branch-only`: there is no stable copy yet.
 */
export type AppBranchStatus = 'clean' | 'dirty' | 'stale' | 'branch-only' | 'unknown';

export interface AppBranchState {
  /** The copy that is shown. */
  mode: AppMode;
  hasMain: boolean;
  /** Whether there is something to merge. */
  hasBranchChanges: boolean;
  branchStatus: AppBranchStatus;
  /** The stable copy has changes of the user's that the branch copy was not made from. */
  mergeReplacesWork?: true;
  /** The version of the stable copy, if an update has brought it while the branch copy held edits. */
  mergeReplacesVersion?: string;
}

interface Refusal {
  ok: false;
  reason: string;
}

export type SwitchModeReply =
  { ok: true; noop: true } | { ok: true; clearedIncomingPreview: boolean } | Refusal;

export type BranchOperationReply =
  /** `evidenceRef` is the path of the operation's record. */
  { ok: true; evidenceRef: string | null; reloadedWebContents: number } | Refusal;

export interface BranchCalls {
  /** Null for an invalid id. */
  'app:get-mode': (appId: string) => AppBranchState | null;
  'app:switch-mode': (appId: string, mode: AppMode) => SwitchModeReply;
  /** Makes the branch copy the stable one. */
  'app:merge-branch': (appId: string) => BranchOperationReply;
  /** Recreates the branch copy from the stable one. */
  'app:discard-branch': (appId: string) => BranchOperationReply;
}

declare module './index.ts' {
  interface Calls extends BranchCalls {}
}

export const branchApi = {
  appBranch: {
    getMode: call('app:get-mode'),
    switchMode: switchMode('app:switch-mode'),
    mergeBranch: call('app:merge-branch'),
    discardBranch: call('app:discard-branch'),
  },
};
