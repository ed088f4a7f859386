import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { expect, test } from 'vitest';
import { AUTHORING_RESUME_REQUEST_BYTE_LIMIT } from '../model-proxy/anthropic-proxy.ts';
import { AuthoringRunStore } from '../runs/run-store.ts';
import { AUTHORING_RESUME_TURN_LIMIT, SdkSessions } from './sdk-sessions.ts';

function open() {
  const root = mkdtempSync(join(tmpdir(), 'sessions-'));
  const store = new AuthoringRunStore(join(root, 'store'));
  const draftsRoot = join(root, 'apps');
  return { store, draftsRoot, sessions: new SdkSessions(store, { draftsRoot }) };
}

test('a session is reused only in its own folder and configuration, from either copy', () => {
  const { sessions, store } = open();
  sessions.writeSdkSessionId('a', 's1', { cwd: '/w/a', configHash: 'h' });
  store.clearSession('sdk', 'a');
  expect(sessions.readSdkSessionId('a', { cwd: '/w/a/', workspaceGeneration: 'g' })).toBe('s1');
  expect(sessions.readSdkSessionId('a', { cwd: '/w/b' })).toBeNull();
  expect(sessions.readSdkSessionId('a', { configHash: 'other' })).toBeNull();
});

test.each([
  { lastProxyRequestBytes: AUTHORING_RESUME_REQUEST_BYTE_LIMIT },
  { proxyRequestOverflowAt: 'earlier' },
  { resumeUseCount: AUTHORING_RESUME_TURN_LIMIT },
])('a session with %o is forgotten, and a new one starts clean', (spent) => {
  const { sessions } = open();
  for (const [next, resumed] of [
    ['s1', null],
    ['s2', 's2'],
  ] as const) {
    sessions.writeSdkSessionId('a', 's1');
    sessions.updateSdkSessionMeta('a', spent);
    sessions.writeSdkSessionId('a', next);
    expect(sessions.readSdkSessionIdWithResumeBudget('a', {}, { markUsed: true })).toBe(resumed);
    expect(sessions.readSdkSessionMeta('a')?.resumeUseCount).toBe(resumed ? 1 : undefined);
  }
});

test('a legacy session file is taken over and removed', () => {
  const { sessions, draftsRoot } = open();
  const legacy = join(draftsRoot, 'a', '.quarnstrell-sdk-session.json');
  replaceFileSync(legacy, '{"sessionId":"old"}');
  expect(sessions.readSdkSessionMeta('a')).toEqual({ sessionId: 'old', migratedFromLegacy: true });
  expect([existsSync(legacy), sessions.readSdkSessionId('a')]).toEqual([false, 'old']);
});
