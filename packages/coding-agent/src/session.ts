// Conversations are stored outside the workspace, one log per session, so that they can be resumed.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Transcript } from '@kivostrell/kivoagent/run/conversation';
import {
  appendContext,
  appendMessages,
  deleteLog,
  imagesFolderOf,
  readContext,
  startLog,
} from '@kivostrell/kivoagent/sessions/session-log';

export interface Session extends Transcript {
  id: string;
}

const keepMs = 30 * 24 * 3_600_000;

export async function openSession(
  env: NodeJS.ProcessEnv,
  resume: string | undefined,
  warn: (text: string) => void,
): Promise<Session> {
  const folder = env.KIVO_AGENT_SESSIONS_DIR || join(homedir(), '.kivostrell', 'agent-sessions');
  const logOf = (id: string) => join(folder, `${id}.jsonl`);
  const canResume = resume !== undefined && /^[\w-]+$/.test(resume) && existsSync(logOf(resume));
  if (resume && !canResume) warn(`The session ${resume} was not found. A new one starts.\n`);
  const id = canResume ? resume : randomUUID();
  const path = logOf(id);
  const { messages } = await readContext(path, id);
  removeOldLogs(folder, path).catch((error) => warn(`Old sessions were not removed: ${error}\n`));
  return {
    id,
    messages,
    imagesFolder: imagesFolderOf(path),
    append(added, isPartial) {
      if (!existsSync(path)) startLog(path, id);
      return appendMessages(path, added, isPartial);
    },
    replace: async (kept) => (await appendContext(path, kept)).stored,
  };
}

async function removeOldLogs(folder: string, current: string): Promise<void> {
  if (!existsSync(folder)) return;
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    if (path === current || !name.includes('.jsonl')) continue;
    const found = await stat(path).catch(() => undefined);
    if (found && Date.now() - found.mtimeMs > keepMs) deleteLog(path);
  }
}
