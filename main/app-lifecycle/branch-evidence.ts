// A persistent record of each merge and discard outcome, stored next to those of authoring runs.
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { appendLine } from '@kivostrell/node-kit/json-lines';
import { buildAppLayoutForBranchOps } from '../app-branch/branch-deps.ts';
import { compareCopies } from '../app-branch/freshness.ts';
import { hashComparableAppFiles } from '../app-branch/hash.ts';
import { META_FILENAME, resolveAppLogPath, sanitizeAppId } from '../app-home/app-paths.ts';
import { getDotFolder } from '../core/paths.ts';

type AppBranchEvidenceType =
  | 'merge_completed'
  | 'merge_failed'
  | 'discard_completed'
  | 'discard_failed'
  | 'sealed_create_branch_recovered'
  | 'sealed_create_branch_recovery_failed';

/** Returns the record's path, or null after a failure, which is only logged. */
export async function appendAppBranchEvidenceEvent(
  appId: string,
  type: AppBranchEvidenceType,
  payload: Record<string, unknown> = {},
): Promise<string | null> {
  const id = sanitizeAppId(appId);
  try {
    const { appPath, mainPath, branchPath } = buildAppLayoutForBranchOps(id);
    const runs = join(getDotFolder(), 'sdk-iframe', 'authoring-runs');
    const persistentDir = join(runs, 'evidence-capsules', 'app-branch', id);
    const ownDir = join(appPath, 'evidence');
    await Promise.all([persistentDir, ownDir].map((dir) => mkdir(dir, { recursive: true })));

    const [mainHash, branchHash, meta] = await Promise.all([
      hashComparableAppFiles(mainPath),
      hashComparableAppFiles(branchPath),
      readStoredMeta(appPath),
    ]);
    const ts = new Date().toISOString();
    const fileName = `${type}-${ts.replace(/[:.]/g, '-')}.json`;
    const evidenceRef = join(persistentDir, fileName);
    const record = {
      schemaVersion: 1,
      source: 'desktop-main',
      type,
      payload,
      ledgerRev: null,
      backendId: 'desktop-main',
      capabilityVersion: 'capability-plan.v1',
      evidenceRef,
      appId: id,
      ts,
      branchState: {
        mainHash: mainHash ?? null,
        branchHash: branchHash ?? null,
        hasBranchChanges: Boolean(mainHash && branchHash && mainHash !== branchHash),
        branchStatus: compareCopies(mainHash, branchHash, meta?.branchBaseHash).branchStatus,
        meta,
      },
    };
    const text = `${JSON.stringify(record, null, 2)}\n`;
    await writeFile(evidenceRef, text);
    await writeFile(join(ownDir, fileName), text);
    appendLine(resolveAppLogPath(id, 'lifecycle'), JSON.stringify(record));
    return evidenceRef;
  } catch (error) {
    const reason = (error as Error).message;
    console.warn(`[app-branch] evidence append failed appId=${id} type=${type}: ${reason}`);
    return null;
  }
}

/** Reads the metadata as stored, without validating it. */
async function readStoredMeta(appPath: string): Promise<{ branchBaseHash?: unknown } | null> {
  try {
    return JSON.parse(await readFile(join(appPath, META_FILENAME), 'utf8'));
  } catch {
    return null;
  }
}
