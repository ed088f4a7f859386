import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';

/** The engine's own folder: sessions, memory, uploads, skills and patterns. */
export function getKivoAgentWorkspaceDir(): string {
  return join(getUserDataDir(), 'kivoagent');
}

export function getKivoAgentSessionDir(): string {
  return join(getKivoAgentWorkspaceDir(), 'sessions');
}

/** What the agent panels of apps show of their sessions. */
export function getAppAgentTranscriptsDir(): string {
  return join(getKivoAgentWorkspaceDir(), 'app-agents');
}

export function getKivoAgentMemoryDir(): string {
  const folder = join(getKivoAgentWorkspaceDir(), 'memory');
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** The path of the memory database, for the inspectors. */
export function getMemoryDbPath(): string {
  return join(getKivoAgentWorkspaceDir(), '.kivoagent', 'memory-agent', 'memory-agent.db');
}

/**
 * A run's working directory: the app copy that the file broker writes. The main chat gets its own
 * folder, since a container would make it look like an app.
 */
export function getRunDir(appId: string): string {
  return appId === MAIN_CHAT_APP_ID
    ? join(getKivoAgentWorkspaceDir(), MAIN_CHAT_APP_ID)
    : resolveAppDir(appId);
}
