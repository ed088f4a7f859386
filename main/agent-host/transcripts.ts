// What the agent panel shows of a session. The engine keeps the model's side of it by itself.
import { existsSync, mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ChatMessage, SessionRecord } from '@kivostrell/agent-sdk/host';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { readStateFile } from '../core/state-file.ts';
import { openSessions } from '../engine-bridge/engine-bridge.ts';
import { getAppAgentDir, getKivoAgentSessionDir } from '../engine-bridge/engine-folders.ts';

const fileOf = ({ appId, name }: SessionRecord) => join(getAppAgentDir(appId), `${name}.json`);

export const loadTranscript = (session: SessionRecord): ChatMessage[] =>
  readStateFile(fileOf(session), Array.isArray) ?? [];

export function saveTranscript(session: SessionRecord, messages: readonly ChatMessage[]): void {
  try {
    mkdirSync(getAppAgentDir(session.appId), { recursive: true });
    replaceFileSync(fileOf(session), JSON.stringify(messages));
  } catch (error) {
    console.warn(`[agent-host] the transcript of ${session.id} was not saved:`, error);
  }
}

/**
 * Also removes the engine's side with the sessions of automatic repairs, so that a later app of the
 * same id starts afresh.
 */
export async function removeTranscripts(appId: string): Promise<void> {
  if (existsSync(join(getKivoAgentSessionDir(), `${sanitizeAppId(appId)}.logs`))) {
    const sessions = await openSessions();
    for (const { sessionId } of await sessions.listSessions(appId)) {
      await sessions.deleteSession(appId, sessionId).catch(() => {});
    }
  }
  await rm(getAppAgentDir(appId), { recursive: true, force: true });
}
