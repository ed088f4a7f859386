// What the agent panel shows of a session. The engine keeps the model's side of it by itself.
import { mkdirSync, readFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { ChatMessage, SessionRecord } from '@kivostrell/agent-sdk/host';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { getKivoAgentEngine } from '../engine-bridge/engine-bridge.ts';
import { getAppAgentDir, getKivoAgentSessionDir } from '../engine-bridge/engine-folders.ts';
import { getKivoAgentModule } from '../engine-bridge/engine-module.ts';

const fileOf = ({ appId, name }: SessionRecord) => join(getAppAgentDir(appId), `${name}.json`);

export function loadTranscript(session: SessionRecord): ChatMessage[] {
  try {
    const messages: unknown = JSON.parse(readFileSync(fileOf(session), 'utf8'));
    return Array.isArray(messages) ? messages : [];
  } catch {
    return [];
  }
}

export function saveTranscript(session: SessionRecord, messages: readonly ChatMessage[]): void {
  try {
    mkdirSync(getAppAgentDir(session.appId), { recursive: true });
    replaceFileSync(fileOf(session), JSON.stringify(messages));
  } catch (error) {
    console.warn(`[agent-host] the transcript of ${session.id} was not saved:`, error);
  }
}

/** Also removes the engine's side, so that a later app of the same id starts afresh. */
export async function removeTranscripts(appId: string): Promise<void> {
  const folder = getAppAgentDir(appId);
  const files = await readdir(folder).catch(() => []);
  const names = files.filter((name) => name.endsWith('.json'));
  const engine = getKivoAgentEngine();
  const { deleteStoredSession } = names.length > 0 && !engine ? await getKivoAgentModule() : {};
  for (const sessionId of names.map((name) => basename(name, '.json'))) {
    // The engine has no session for a run that never started.
    if (engine) await engine.deleteSession(appId, sessionId).catch(() => {});
    else deleteStoredSession?.(getKivoAgentSessionDir(), appId, sessionId);
  }
  await rm(folder, { recursive: true, force: true });
}
