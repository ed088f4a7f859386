import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { noteReadOthers } from '../../contracts/authoring/read-others.ts';
import { getServerFolders } from '../../contracts/authoring/server-folders.ts';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { getUserDataDir } from '../core/paths.ts';
import { requireEngine } from '../engine-bridge/engine-bridge.ts';

/** What the main chat has read can have found its way into the request, so the builder has read it too. */
export async function noteHandoff(draftId: string): Promise<void> {
  if (!isSafeId(draftId)) throw new Error('invalid draft id');
  const engine = requireEngine();
  const activeId = await engine.getActiveSessionId(MAIN_CHAT_APP_ID);
  const sessions = await engine.listSessions(MAIN_CHAT_APP_ID);
  if (!sessions.some(({ sessionId, holdsOthers }) => sessionId === activeId && holdsOthers)) return;
  const workspace = join(getServerFolders(getUserDataDir(), process.env).draftsRoot, draftId);
  mkdirSync(workspace, { recursive: true });
  noteReadOthers(workspace);
}
