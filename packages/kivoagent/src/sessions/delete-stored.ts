import { existsSync } from 'node:fs';
import { MemoryStore } from '../memory/memory-store.ts';
import { SessionStore } from './session-store.ts';

/** Deletes all sessions of an app, for a host whose engine is not running. */
export function deleteStoredSessions(dir: string, appId: string, memoryDbPath: string): void {
  const sessions = new SessionStore(dir);
  const memory = existsSync(memoryDbPath) ? new MemoryStore(memoryDbPath) : undefined;
  for (const { sessionId, title } of sessions.list(appId)) {
    memory?.forgetConversation(appId, sessionId, title);
    sessions.delete(appId, sessionId);
  }
  memory?.close();
}
