// Records which capabilities each installed app was granted and how, one JSON line per capability.
import { appendFileSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { toCapabilityName } from '../../contracts/capabilities/legacy-permissions.ts';
import type { AuditInstallContext } from '../../contracts/ipc/package-transfer.ts';
import { getUserDataDir } from '../core/paths.ts';
import { REACHES_FOLDERS, storeAnswer } from './answers.ts';

export const AUDIT_LOG_MAX_BYTES = 50 * 1024 * 1024;

/** Logs what an install has granted, and keeps each yes of the user. */
export function recordGrants(context: AuditInstallContext): void {
  appendCapabilityGrantAudit(context);
  const approved = context.capabilities.filter(({ grantPath }) => grantPath === 'user-consent');
  keepApprovals(
    context.appId,
    approved.map(({ capId }) => capId),
  );
}

/** The running app then asks no more. Outside folders have a question of their own, which names them. */
export function keepApprovals(appId: string, rights: readonly string[]): void {
  for (const right of rights.filter((one) => toCapabilityName(one) !== REACHES_FOLDERS)) {
    storeAnswer(appId, right, true);
  }
}

/** Never throws: auditing must not fail an install. */
export function appendCapabilityGrantAudit(context: AuditInstallContext): void {
  const { appId, appName, appVersion, source, capabilities } = context;
  if (!capabilities?.length) return;
  const folder = join(getUserDataDir(), 'logs');
  const log = join(folder, 'capability-audit.jsonl');
  attempt(() => mkdirSync(folder, { recursive: true }));
  attempt(() => rotate(log, join(folder, 'capability-audit.1.jsonl')));
  const ts = new Date().toISOString();
  for (const { capId, preventBatchGrant, grantPath, confirmRationale } of capabilities) {
    const row = {
      ts,
      schema: 'kivostrell.capability-audit.v1',
      appId,
      appName: appName ?? '',
      appVersion: appVersion ?? '',
      source,
      capId,
      preventBatchGrant: Boolean(preventBatchGrant),
      grantPath,
      ...(confirmRationale && { confirmRationale }),
    };
    attempt(() => appendFileSync(log, `${JSON.stringify(row)}\n`));
  }
}

function rotate(log: string, olderLog: string): void {
  if (statSync(log).size < AUDIT_LOG_MAX_BYTES) return;
  rmSync(olderLog, { force: true });
  renameSync(log, olderLog);
}

function attempt(step: () => void): void {
  try {
    step();
  } catch {
    // The next step may still succeed.
  }
}
