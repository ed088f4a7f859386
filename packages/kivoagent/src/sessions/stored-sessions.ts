import { existsSync } from 'node:fs';
import type { KivoAgentEngine } from '../interface.ts';
import { MemoryStore } from '../memory/memory-store.ts';
import { SessionStore } from './session-store.ts';

export type SessionOperations = Pick<
  KivoAgentEngine,
  | 'listSessions'
  | 'getActiveSessionId'
  | 'getSessionHistory'
  | 'createSession'
  | 'switchSession'
  | 'renameSession'
  | 'archiveSession'
  | 'deleteSession'
  | 'clearSession'
  | 'giveUpRun'
>;

/**
 * The operations on sessions for a host whose engine is not running. Each change is made in one
 * synchronous step, so no engine can start in the middle of it.
 */
export function openStoredSessions(dir: string, memoryDbPath: string): SessionOperations {
  const sessions = new SessionStore(dir);
  return {
    listSessions: async (appId) => sessions.list(appId),
    getActiveSessionId: async (appId) => sessions.activeId(appId),
    getSessionHistory: (appId, sessionId) => sessions.history(appId, sessionId),
    createSession: async (appId, title) => sessions.create(appId, title),
    switchSession: async (appId, sessionId) => sessions.switchTo(appId, sessionId),
    renameSession: async (appId, sessionId, title) => sessions.rename(appId, sessionId, title),
    archiveSession: async (appId, sessionId) => sessions.archive(appId, sessionId),
    async deleteSession(appId, sessionId) {
      const memory = existsSync(memoryDbPath) ? new MemoryStore(memoryDbPath) : undefined;
      try {
        deleteSession(sessions, memory, appId, sessionId);
      } finally {
        memory?.close();
      }
    },
    clearSession: async (appId) => sessions.clear(appId),
    giveUpRun: async (appId, sessionId) => sessions.giveUpRun(appId, sessionId),
  };
}

/** Deletes a session, and what the memory holds of it. */
export function deleteSession(
  sessions: SessionStore,
  memory: MemoryStore | undefined,
  appId: string,
  sessionId: string,
): void {
  const entry = sessions.list(appId).find((one) => one.sessionId === sessionId);
  // In this order: if it fails or is cut off, the conversation is still there to be deleted.
  memory?.forgetConversation(appId, sessionId, entry?.title ?? '');
  sessions.delete(appId, sessionId);
}
