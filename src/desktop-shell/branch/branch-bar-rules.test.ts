import { expect, test } from 'vitest';
import { translators } from '../../texts/catalog.ts';
import { type BranchBarState, branchActions } from './branch-bar-rules.ts';

test('the two actions follow the state of the copies', () => {
  const edited: BranchBarState = { mode: 'branch', hasMain: true, hasBranchChanges: true };
  const onMain = { mode: 'main', hasBranchChanges: false, onPublishClick() {} } as const;
  const discard = 'discard: Discard: discard current changes and start from Main';
  const identical = 'Main and branch are identical';
  const noMain = 'no discard: No merged main version yet';
  const cases: [Partial<BranchBarState>, string, string][] = [
    [{}, discard, 'merge: Merge: merge into Main'],
    [{ hasMain: false }, noMain, 'merge: Publish current branch as Main'],
    [{ hasMain: false, hasBranchChanges: false }, noMain, `no merge: ${identical}`],
    [{ busy: true, busyReason: 'Wait' }, 'no discard: Wait', 'no merge: Wait'],
    [{ busy: true, actionsBusy: false }, discard, 'merge: Merge: merge into Main'],
    [{ mode: 'main' }, discard, 'merge: Merge: merge into Main'],
    [onMain, `no discard: ${identical}`, 'publish: Publish: publish Main to KivoHub'],
    [
      { ...onMain, hasUnpublishedChanges: false },
      `no discard: ${identical}`,
      'no publish: No changes since last publish',
    ],
    [
      { ...onMain, incomingBranchActions: true },
      'ignore: Ignore this branch',
      'aiMerge: Ask AI to merge into the local Branch',
    ],
  ];
  for (const [state, ...expected] of cases) {
    const actions = branchActions({ ...edited, ...state }, translators.en).map(
      ({ name, isDisabled, tooltip }) => `${isDisabled ? 'no ' : ''}${name}: ${tooltip}`,
    );
    expect(actions, JSON.stringify(state)).toEqual(expected);
  }
});
