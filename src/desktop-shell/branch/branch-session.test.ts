import { expect, test, vi } from 'vitest';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import { BranchSession } from './branch-session.ts';
import { readIgnoredIncomingBranchKeys } from './incoming-review.ts';

function openSession(switchReply: object) {
  const copies = { mode: 'main', hasMain: true, hasBranchChanges: true };
  const switchMode = async (_appId: string, mode: string) => {
    if ('noop' in switchReply) copies.mode = mode;
    return switchReply;
  };
  vi.stubGlobal('localStorage', new MemoryStorage());
  vi.stubGlobal('desktopAPI', { appBranch: { getMode: async () => copies, switchMode } });
  return new BranchSession('notes');
}

test('a message is not sent when the switch to the branch is refused', async () => {
  const session = openSession({ ok: false, reason: 'MERGE_ACTIVE' });
  await expect(session.preparePrompt('Add tags')).rejects.toThrow('MERGE_ACTIVE');
});

test('messages carry the merge context until the review is merged or ignored', async () => {
  const session = openSession({ ok: true, noop: true });
  const review = {
    variantId: 'v',
    label: 'Tags',
    incomingDir: '/in',
    branchDir: '/b',
    mainDir: '',
  };
  session.setReview({ ...review, releaseId: '1' });
  session.endRun(false);
  expect(await session.preparePrompt('Compare')).toMatch(
    /^Compare\n\n\[KivoStrell.*\/in\n.*\/b\n/s,
  );
  session.endRun(true);
  expect(await session.preparePrompt('Next')).toBe('Next');

  session.setReview({ ...review, releaseId: '2' });
  await session.perform('ignore');
  expect(readIgnoredIncomingBranchKeys('notes')).toEqual(['v:1', 'v:2']);
});
