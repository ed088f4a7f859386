// Paths of an app's files. Every app has one container below the apps root. It holds an editable
// copy (`branch`), a stable copy (`main`), and what both share: logs, revision and metadata.
import { readFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { LOG_TYPES, type LogType } from '../../contracts/cli-bridge/messages.ts';
import type { AppMode } from '../../contracts/ipc/branch.ts';
import { getUserDataDir } from '../core/paths.ts';

export { isSafeId } from '../../contracts/authoring/ids.ts';
export type { AppMode };

export const APP_MAIN_SUBDIR = 'main';
export const APP_BRANCH_SUBDIR = 'branch';

export type AppLogName = LogType | 'debug-audit';

/** The branch record in an app's container. */
export const META_FILENAME = 'meta.json';

/** In an app's container: counts its edits through the CLI bridge. */
export const CLI_REV_FILENAME = '.cli-rev';

/** The logs that share one sequence per app. */
export const APP_LOG_FILES = LOG_TYPES.map((name) => `${name}.jsonl`);

export function getAppsRoot(): string {
  return process.env.KIVOSTRELL_APPS_ROOT || join(getUserDataDir(), 'apps');
}

/** The app store of the agent engine in older versions. */
export function getLegacyKivoAgentAppsRoot(): string {
  return join(getUserDataDir(), 'kivoagent', 'apps');
}

/** The folder name of an id; ids that differ only in replaced characters share one container. */
export function sanitizeAppId(appId: string): string {
  return appId.replace(/[^A-Za-z0-9._-]/g, '_');
}

/** Throws for ids that would name the apps root or a folder above it. */
export function getAppContainerDir(appId: string): string {
  const name = sanitizeAppId(appId);
  // Windows drops dots at the end of a name, so "..." is as bad as "..".
  if (/^\.*$/.test(name)) throw new Error(`INVALID_APP_ID: '${appId}' names no app`);
  return join(getAppsRoot(), name);
}

/** The ids of all apps that have a container, whatever it holds. Never throws. */
export async function listAppIds(): Promise<string[]> {
  const entries = await readdir(getAppsRoot(), { withFileTypes: true }).catch((error) => {
    if (error.code !== 'ENOENT') console.warn('[app-branch] cannot list the apps:', error);
    return [];
  });
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map((entry) => entry.name)
    .filter((name) => sanitizeAppId(name) === name)
    .sort();
}

/** The folder of one copy. Writers use this: it never looks at the disk or at the active copy. */
export function resolveAppDir(appId: string, mode: AppMode = APP_BRANCH_SUBDIR): string {
  return join(getAppContainerDir(appId), mode);
}

/** A file inside a copy, or undefined when the path is empty, absolute or leaves the copy. */
export function resolveAppFilePath(
  appId: string,
  relativePath: string,
  mode: AppMode = APP_BRANCH_SUBDIR,
): string | undefined {
  return resolveInside(resolveAppDir(appId, mode), relativePath);
}

export function resolveInside(folder: string, relativePath: string): string | undefined {
  const safePath = sanitizeRelativePath(relativePath);
  if (safePath === undefined) return undefined;
  const path = resolve(folder, safePath);
  return isWithin(folder, path) ? path : undefined;
}

/**
 * The path with "/" between its parts and without "." and "..", or undefined when it is empty,
 * absolute or leaves its root. The root itself is ".".
 */
export function sanitizeRelativePath(path: string): string | undefined {
  // On Windows a colon denotes a drive or an alternate data stream; a NUL truncates the name.
  if (path === '' || /^[/\\]|^[A-Za-z]:|\0/.test(path)) return undefined;
  if (process.platform === 'win32' && path.includes(':')) return undefined;
  const parts: string[] = [];
  for (const part of path.split(/[/\\]/)) {
    if (part === '' || part === '.') continue;
    if (part !== '..') parts.push(part);
    else if (parts.pop() === undefined) return undefined;
  }
  return parts.join('/') || '.';
}

export function resolveAppLogPath(appId: string, logName: AppLogName): string {
  return join(getAppContainerDir(appId), `${logName}.jsonl`);
}

export function resolveAppRevMetaPath(appId: string): string {
  return join(getAppContainerDir(appId), '.app-rev');
}

/** The app's revision as stored, 0 without one; for uses that need no check against the log. */
export function readAppRevFast(appId: string): number {
  try {
    const text = readFileSync(resolveAppRevMetaPath(appId), 'utf8').trim();
    return /^\d+$/.test(text) ? Number(text) : 0;
  } catch {
    return 0;
  }
}

const activeModes = new Map<string, AppMode>();

/** The copy that the user is viewing. Readers follow it, writers don't. Not persisted. */
export function getActiveAppMode(appId: string): AppMode {
  return activeModes.get(sanitizeAppId(appId)) ?? APP_BRANCH_SUBDIR;
}

export function setActiveAppMode(appId: string, mode: AppMode): void {
  activeModes.set(sanitizeAppId(appId), mode);
}

const probeIdPrefix = 'preinstall-probe.';

/** The id under which a package is test-rendered before it is installed. */
export function makePreinstallProbeAppId(unique: string): string {
  return probeIdPrefix + sanitizeAppId(unique);
}

export function isPreinstallProbeAppId(appId: string): boolean {
  return appId.startsWith(probeIdPrefix);
}
