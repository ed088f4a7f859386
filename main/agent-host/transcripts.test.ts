import { join } from 'node:path';
import type { SessionRecord } from '@kivostrell/agent-sdk/host';
import { expect, test } from 'vitest';
import { readFiles, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getKivoAgentSessionDir } from '../engine-bridge/engine-folders.ts';
import { loadTranscript, removeTranscripts, saveTranscript } from './transcripts.ts';

test("an app that is deleted while no engine runs leaves none of its agent's conversations", async () => {
  await useTemporaryUserData();
  const appId = 'app.local.diary';
  const session = { appId, name: 'panel' } as SessionRecord;
  saveTranscript(session, [{ role: 'user', content: 'A secret' }] as never);
  const logOf = (sessionId: string) => {
    const header = { kind: 'session', sessionId, created: new Date().toISOString() };
    return `${JSON.stringify(header)}\n{"kind":"message","message":"A secret"}\n`;
  };
  // The second one is of automatic repairs.
  writeFiles(join(getKivoAgentSessionDir(), `${appId}.logs`), {
    'panel.jsonl': logOf('panel'),
    'repairs.jsonl': logOf('repairs'),
  });
  await removeTranscripts(appId);
  expect(loadTranscript(session)).toEqual([]);
  expect(Object.keys(readFiles(getKivoAgentSessionDir()))).toEqual([`${appId}.json`]);
});
