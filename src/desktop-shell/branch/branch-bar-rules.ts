// Which two actions the branch tab bar offers, whether they are enabled, and what they say.
import type { AppMode } from '../../../contracts/ipc/branch.ts';
import type { Translate } from '../../texts/catalog.ts';

export interface BranchBarState {
  mode: AppMode;
  hasMain: boolean;
  hasBranchChanges: boolean;
  hasUnpublishedChanges?: boolean;
  /** A switch or an operation is running. */
  busy?: boolean;
  /** When given, it alone decides whether the actions are blocked. */
  actionsBusy?: boolean;
  busyReason?: string;
  /** The actions concern another variant's branch that is under review. */
  incomingBranchActions?: boolean;
  /** Without it, the Main view keeps offering Merge. */
  onPublishClick?(): void;
}

type BranchActionName = 'discard' | 'merge' | 'publish' | 'ignore' | 'aiMerge';

export interface BranchAction {
  name: BranchActionName;
  isDisabled: boolean;
  tooltip: string;
}

export function branchActions(state: BranchBarState, t: Translate): [BranchAction, BranchAction] {
  const isBlocked = state.actionsBusy ?? state.busy ?? false;
  const describe = (name: BranchActionName): BranchAction => ({
    name,
    isDisabled: isBlocked || !isPossible(name, state),
    tooltip: (isBlocked && state.busyReason) || t(`branch.${tooltipOf(name, state)}`),
  });
  if (state.incomingBranchActions) return [describe('ignore'), describe('aiMerge')];
  const showsPublish = state.mode === 'main' && state.onPublishClick;
  return [describe('discard'), describe(showsPublish ? 'publish' : 'merge')];
}

function isPossible(name: BranchActionName, state: BranchBarState): boolean {
  const { hasMain, hasBranchChanges, hasUnpublishedChanges = true } = state;
  if (name === 'discard') return hasMain && hasBranchChanges;
  // The first merge creates the main copy.
  if (name === 'merge') return hasBranchChanges;
  return name !== 'publish' || (hasMain && hasUnpublishedChanges);
}

function tooltipOf(name: BranchActionName, state: BranchBarState) {
  const { hasMain, hasBranchChanges, hasUnpublishedChanges = true } = state;
  if (name === 'publish' && !hasUnpublishedChanges) return 'nothingToPublish';
  if (name === 'discard' || name === 'merge') {
    if (!hasMain && name === 'discard') return 'noMain';
    if (!hasBranchChanges) return 'identical';
    if (!hasMain) return 'firstMerge';
  }
  return `${name}Tooltip` as const;
}
