// The staging folders that earlier runs of the desktop left behind.
import { existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { getStagingBase } from '../app-home/staging-mounts.ts';
import { getUserDataDir } from '../core/paths.ts';
import { JOURNAL_FOLDER } from './destroy-coordinator.ts';
import type { DestroyReason, TerminalState } from './run-context.ts';

interface OrphanScanResult {
  sessionId: string;
  workspaceRoot: string;
  observabilityRoot: string;
  /** Without `finalizeState`, the process died during the teardown. */
  closingReason?: DestroyReason;
  finalizeState?: TerminalState;
}

/** Only reads. */
async function scanOrphansByFsSignature(stagingParent: string): Promise<OrphanScanResult[]> {
  const entries = await readdir(stagingParent, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => {
      const root = join(stagingParent, name);
      const finalize = readJsonRecord(join(root, JOURNAL_FOLDER), 'finalize.json');
      const journal = finalize ?? readJsonRecord(join(root, JOURNAL_FOLDER), 'closing.json');
      return {
        sessionId: name,
        workspaceRoot: root,
        observabilityRoot: root,
        ...(journal && { closingReason: journal.reason as DestroyReason }),
        ...(finalize && { finalizeState: finalize.terminalState as TerminalState }),
      };
    });
}

/** Mounts and partitions don't survive a restart, so only folders are left to clean up. */
export async function removeOrphanSessions(): Promise<void> {
  for (const orphan of await scanOrphansByFsSignature(getStagingBase())) {
    try {
      const isPromoted = orphan.closingReason === 'promoted';
      if (isPromoted && orphan.finalizeState !== 'destroyed') await archiveObservability(orphan);
      await removeFolder(orphan.workspaceRoot);
    } catch (error) {
      console.warn(`[destroy:${orphan.sessionId}] the staging folder stays behind:`, error);
    }
  }
}

export async function archiveObservability(session: {
  sessionId: string;
  observabilityRoot: string;
}): Promise<void> {
  const diagnosticsRoot = join(getUserDataDir(), 'diagnostics');
  const archive = join(diagnosticsRoot, session.sessionId);
  if (existsSync(archive)) return;
  await mkdir(diagnosticsRoot, { recursive: true });
  await rename(session.observabilityRoot, archive);
}

export const removeFolder = (folder: string) =>
  rm(folder, { recursive: true, force: true, maxRetries: 3 });
