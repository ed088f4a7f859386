// Channels for an app's chat sessions. The engine owns the session list and the active session.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SyntheticToolTurnReply } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { openSessions, requireEngine } from './engine-bridge.ts';
import { getKivoAgentSessionDir } from './engine-folders.ts';
import { dropAllWork, listInterruptedApps } from './runs/interrupted-work.ts';
import { rollBackInterruptedRuns } from './runs/writing-run.ts';
import { withoutOrphans } from './uploads/unnamed-uploads.ts';

const sessionIdPattern = /^[A-Za-z0-9_.:-]{1,128}$/;

export function registerEngineSessions(): void {
  handleOrReject('kivoagent:get-history', readHistoryFile);
  handle('kivoagent:clear-session', async (appId) => {
    if (!appId) throw new Error('appId required');
    await (await openSessions()).clearSession(appId);
    return { ok: true };
  });

  handle('kivoagent:give-up-run', async (appId, dropsWork) => {
    const stored = await openSessions();
    const sessionId = await stored.getActiveSessionId(appId);
    if (sessionId) await stored.giveUpRun(appId, sessionId);
    if (sessionId && dropsWork) await dropAllWork(sessionId);
    return { ok: true };
  });
  handleOrReject('kivoagent:has-interrupted-work', async (appId) => {
    await rollBackInterruptedRuns();
    const sessionId = await (await openSessions()).getActiveSessionId(appId);
    return !!sessionId && (await listInterruptedApps(sessionId)).length > 0;
  });

  handleOrReject('kivoagent:session-list', async (appId) => {
    try {
      const stored = await openSessions();
      const sessions = await stored.listSessions(appId);
      return { sessions, activeSessionId: (await stored.getActiveSessionId(appId)) ?? null };
    } catch {
      return { sessions: [], activeSessionId: null };
    }
  });
  handleOrReject('kivoagent:session-history', async (appId, sessionId) => {
    try {
      if (![appId, sessionId].every((id) => sessionIdPattern.test(id))) {
        throw new Error('invalid appId or sessionId');
      }
      return {
        ok: true,
        messages: await (await openSessions()).getSessionHistory(appId, sessionId),
      };
    } catch (error) {
      return { ok: false, messages: [], error: messageOf(error) };
    }
  });

  handleOrReject('kivoagent:inject-synthetic-tool-turn', (...request) =>
    Promise.try(() => requireEngine('engine_not_ready').injectSyntheticToolTurn(...request)).catch(
      (error): SyntheticToolTurnReply => {
        return {
          status: 'rejected',
          toolUseId: '',
          messageUids: ['', ''],
          reason: messageOf(error),
        };
      },
    ),
  );

  handle('kivoagent:session-create', async (appId, title) => ({
    ok: true,
    sessionId: await (await openSessions()).createSession(appId, title),
  }));
  handle('kivoagent:session-switch', async (appId, sessionId) => {
    await (await openSessions()).switchSession(appId, sessionId);
    return { ok: true };
  });
  handle('kivoagent:session-rename', async (appId, sessionId, title) => {
    await (await openSessions()).renameSession(appId, sessionId, title);
    return { ok: true };
  });
  handle('kivoagent:session-archive', async (appId, sessionId) => {
    await (await openSessions()).archiveSession(appId, sessionId);
    return { ok: true };
  });
  handle('kivoagent:session-delete', async (appId, sessionId) => {
    await withoutOrphans(async () => (await openSessions()).deleteSession(appId, sessionId));
    await dropAllWork(sessionId);
    return { ok: true };
  });
}

/** Works without an engine. */
async function readHistoryFile(appId: string): Promise<unknown> {
  if (!appId) return null;
  const file = join(getKivoAgentSessionDir(), `${sanitizeAppId(appId)}.json`);
  return readFile(file, 'utf8')
    .then(JSON.parse)
    .catch(() => null);
}
