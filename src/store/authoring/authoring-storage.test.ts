import { beforeEach, expect, test, vi } from 'vitest';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import {
  consumeSdkAuthoringSession,
  loadActiveSdkCreateSession,
  markSdkCreateSessionDelivered,
  queueSdkAuthoringFollowup,
  saveDraftInitialPrompt,
} from './create-session.ts';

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
  queueSdkAuthoringFollowup('draft', 'In purple');
  const creation = { prompt: 'A timer\n\nIn purple', isBuildRequest: true, status: 'pending' };
  expect(consumeSdkAuthoringSession('draft')).toMatchObject(creation);
  markSdkCreateSessionDelivered('notes', 'notes');
  expect(loadActiveSdkCreateSession()).toMatchObject({ appId: 'draft', status: 'running' });
  expect(consumeSdkAuthoringSession('notes')?.prompt).toBe('Add tags');
  expect(consumeSdkAuthoringSession('notes')).toBeNull();
});
