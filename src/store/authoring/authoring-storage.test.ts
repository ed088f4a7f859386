import { beforeEach, expect, test, vi } from 'vitest';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import {
  consumeSdkAuthoringSession,
  loadActiveSdkCreateSession,
  markSdkCreateSessionDelivered,
  queueSdkAuthoringFollowup,
  saveDraftInitialPrompt,
} from './create-session.ts';
import {
  demoteSdkTranscript,
  loadSdkTranscriptSnapshot,
  SNAPSHOT_BUDGET_CHARACTERS,
  saveSdkTranscriptSnapshot,
} from './transcript-snapshots.ts';

beforeEach(() => {
  vi.useRealTimers();
  vi.stubGlobal('localStorage', new MemoryStorage());
  vi.stubGlobal('window', new EventTarget());
});

test('a follow-up inherits nothing from another app, is taken once and expires after a week', () => {
  vi.useFakeTimers();
  markSdkCreateSessionDelivered('other', 'other', 'run-1');
  queueSdkAuthoringFollowup('notes', 'Add tags');
  queueSdkAuthoringFollowup('notes', 'And a search', { isBuildRequest: true });
  expect(consumeSdkAuthoringSession('other')).toBeNull();
  expect(consumeSdkAuthoringSession('notes')).toMatchObject({
    prompt: 'Add tags\n\nAnd a search',
    isBuildRequest: true,
    installedAppId: 'notes',
    runId: undefined,
  });
  expect(consumeSdkAuthoringSession('notes')).toBeNull();
  vi.advanceTimersByTime(604_800_001);
  expect(loadActiveSdkCreateSession()).toBeNull();
});

test("neither a delivery nor another app's prompt drops a waiting one, or ends a creation", () => {
  queueSdkAuthoringFollowup('notes', 'Add tags');
  markSdkCreateSessionDelivered('notes', 'notes');
  expect(loadActiveSdkCreateSession()?.status).toBe('followup');

  saveDraftInitialPrompt('draft', 'A timer');
  consumeSdkAuthoringSession('draft');
  markSdkCreateSessionDelivered('notes', 'notes');
  expect(loadActiveSdkCreateSession()).toMatchObject({ appId: 'draft', status: 'running' });
  expect(consumeSdkAuthoringSession('notes')?.prompt).toBe('Add tags');
  expect(consumeSdkAuthoringSession('notes')).toBeNull();
});

test('transcripts share one budget, and the one saved longest ago loses its oldest items', () => {
  const items = (count: number) =>
    Array.from({ length: count }, (_, id) => ({
      id,
      text: 'x'.repeat(SNAPSHOT_BUDGET_CHARACTERS / 100),
    }));
  const idsOf = (appId: string) =>
    (loadSdkTranscriptSnapshot(appId) as { id: number }[]).map(({ id }) => id);
  for (const appId of ['a', 'b', 'a', 'c']) saveSdkTranscriptSnapshot(appId, items(40));
  expect(['a', 'b', 'c'].map((appId) => idsOf(appId).length)).toEqual([40, 17, 40]);
  expect(idsOf('b').at(-1)).toBe(39);

  // The user has deleted c.
  demoteSdkTranscript('c');
  saveSdkTranscriptSnapshot('b', items(40));
  expect(['a', 'b', 'c'].map((appId) => idsOf(appId).length)).toEqual([40, 40, 17]);

  saveSdkTranscriptSnapshot('d', items(120));
  expect(['a', 'b', 'c', 'd'].flatMap(idsOf).length).toBeLessThan(100);
  expect(idsOf('d')).toHaveLength(96);
});
