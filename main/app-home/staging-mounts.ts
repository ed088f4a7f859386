// Lets an app id stand for a folder that is not installed, so that a package can be tried first.
// Readers of app files ask here before they look at the installed app. Kept in memory only.
import { realpathSync, statSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { messageOf } from '../../contracts/message-of.ts';
import { getUserDataDir } from '../core/paths.ts';

const mounts = new Map<string, string>();

/** Only folders below this one can be mounted. */
export const getStagingBase = () => join(getUserDataDir(), 'staging-apps');

export function registerMount(probeAppId: string, workspaceRoot: string): void {
  if (!probeAppId) throw refusal('probeAppId required');
  if (!isAbsolute(workspaceRoot)) {
    throw refusal(`workspaceRoot must be absolute, got "${workspaceRoot}"`);
  }
  const { base, root, isDirectory } = resolveLinks(workspaceRoot);
  if (!isDirectory) throw refusal(`workspaceRoot "${root}" is not a directory`);
  if (root === base || !isWithin(base, root)) {
    throw refusal(
      `workspaceRoot "${root}" must be under stagingBase "${base}" (containment violation after realpath)`,
    );
  }
  if (mounts.has(probeAppId)) {
    throw refusal(`probeAppId "${probeAppId}" already mounted — unregister first`);
  }
  mounts.set(probeAppId, root);
}

export function unregisterMount(probeAppId: string): void {
  mounts.delete(probeAppId);
}

/** The caller checks every path that it derives from this folder. */
export function resolveMount(probeAppId: string): string | null {
  return mounts.get(probeAppId) ?? null;
}

function resolveLinks(workspaceRoot: string) {
  const base = getStagingBase();
  try {
    const root = realpathSync(workspaceRoot);
    return { base: realpathSync(base), root, isDirectory: statSync(root).isDirectory() };
  } catch (error) {
    throw refusal(
      `realpath/stat failed — stagingBase "${base}" or workspaceRoot "${workspaceRoot}" not accessible: ${messageOf(error)}`,
    );
  }
}

const refusal = (text: string) => new Error(`[staging-mount-registry] ${text}`);
