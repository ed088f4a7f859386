import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { resolveAppDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';

/** The engine's own folder: sessions, memory, uploads, skills and patterns. */
export function getKivoAgentWorkspaceDir(): string {
  return join(getUserDataDir(), 'kivoagent');
}

export function getKivoAgentSessionDir(): string {
  return join(getKivoAgentWorkspaceDir(), 'sessions');
}

/**
 * What belongs to the agents of apps: the transcripts of their panels, and the files attached there.
 * They are the user's, so they are kept apart from the apps, which can be exported and shared.
 */
export function getAppAgentsDir(): string {
  return join(getKivoAgentWorkspaceDir(), 'app-agents');
}

export function getAppAgentDir(appId: string): string {
  return join(getAppAgentsDir(), sanitizeAppId(appId));
}

export function getKivoAgentMemoryDir(): string {
  const folder = join(getKivoAgentWorkspaceDir(), 'memory');
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** The interpreters that the user had installed, for all of the agent's runs. */
export const getCodeRuntimesDir = () => join(getKivoAgentWorkspaceDir(), 'code-runtimes');

/** The bundles of guides that the agent reads. */
export const getGuidesDir = () => join(getKivoAgentWorkspaceDir(), 'bundles');

/** The path of the memory database, for the inspectors. */
export function getMemoryDbPath(): string {
  return join(getKivoAgentWorkspaceDir(), '.kivoagent', 'memory-agent', 'memory-agent.db');
}

/**
 * The folder of the main chat or of an IM bot's chats; undefined for an app. Chats get their own
 * folders, since a container would make them look like apps.
 */
export function findChatDir(appId: string): string | undefined {
  if (appId === MAIN_CHAT_APP_ID) return join(getKivoAgentWorkspaceDir(), MAIN_CHAT_APP_ID);
  const platform = /^desktop:(feishu|wechat)$/.exec(appId)?.[1];
  return platform && join(getUserDataDir(), `${platform}-bridge`, 'apps', 'default');
}

/** A run's working directory: a chat's folder, or the app copy that the file broker writes. */
export function getRunDir(appId: string): string {
  return findChatDir(appId) ?? resolveAppDir(appId);
}
