// An older version kept the agent's copy of each app in a store beside the apps root.
import { readdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppContainerDir, getLegacyKivoAgentAppsRoot } from '../app-home/app-paths.ts';
import { isDiskFull } from '../core/disk-full.ts';
import { type CopyRules, copyMissing } from './copy-missing.ts';

/** Copies what the apps root lacks, then renames the store to a backup. Throws on a full disk. */
export async function migrateKivoAgentAppsToUnified() {
  const store = getLegacyKivoAgentAppsRoot();
  const errors: string[] = [];
  const result = { appsProcessed: 0, filesCopied: 0, errors };
  const rules: CopyRules = { skips: (entry) => entry.isSymbolicLink(), errors };
  try {
    for (const entry of await readdir(store, { withFileTypes: true })) {
      if (!entry.isDirectory()) continue;
      try {
        const container = getAppContainerDir(entry.name);
        result.filesCopied += await copyMissing(join(store, entry.name), container, rules);
        result.appsProcessed++;
      } catch (error) {
        if (isDiskFull(error)) throw error;
        errors.push(`migrate ${entry.name} failed: ${messageOf(error)}`);
      }
    }
    const backupPath = `${store}.bak-${Date.now()}`;
    await rename(store, backupPath);
    return { ...result, backupPath };
  } catch (error) {
    if (isDiskFull(error)) throw error;
    errors.push(`the store stays until the next start: ${messageOf(error)}`);
    return result;
  }
}
