// The fingerprints that the user has approved in the shell's dialog. Anybody can compute one, so a
// schedule's own list counts only as far as it is found here.
import { mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import type { ComputeResult, RuntimeCalls } from '../../contracts/ipc/runtime.ts';
import type { CronPreauthFingerprint } from '../../contracts/mcp-export/install-check.ts';
import { isText } from '../../contracts/records.ts';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';
import { computeCronPreauthFingerprint, preauthFailure } from './cron-fingerprint.ts';

type ApprovalRequest = Parameters<RuntimeCalls['kivoagent:cron:compute-fingerprint']>[0];

export function approveTool(request: ApprovalRequest): ComputeResult {
  const { appId, toolName, sideEffectTag } = { ...request };
  if (!isText(appId)) return preauthFailure('INVALID_INPUT', 'appId required');
  if (!isText(toolName)) return preauthFailure('INVALID_INPUT', 'toolName required');
  if (typeof sideEffectTag !== 'string') {
    return preauthFailure('INVALID_INPUT', 'sideEffectTag required');
  }
  const result = fingerprintOf(appId, toolName, sideEffectTag);
  if (result.ok && !isApproved(appId, result.fingerprint)) {
    const file = fileOf(appId);
    mkdirSync(dirname(file), { recursive: true });
    replaceFileSync(file, JSON.stringify([...listApprovals(appId), result.fingerprint]));
  }
  return result;
}

export const isApproved = (appId: string, fingerprint: CronPreauthFingerprint): boolean =>
  listApprovals(appId).some(
    ({ tool_name, schema_hash, side_effect_tag }) =>
      tool_name === fingerprint.tool_name &&
      schema_hash === fingerprint.schema_hash &&
      side_effect_tag === fingerprint.side_effect_tag,
  );

/** The user has approved it, and also the tool's declaration as it is now. */
export function isPreauthorized(appId: string, fingerprint: CronPreauthFingerprint): boolean {
  const { tool_name, side_effect_tag } = fingerprint;
  const current = fingerprintOf(appId, tool_name, side_effect_tag);
  const isCurrent = (approval: CronPreauthFingerprint) =>
    current.ok &&
    approval.tool_name === tool_name &&
    approval.schema_hash === current.fingerprint.schema_hash;
  return isApproved(appId, fingerprint) && listApprovals(appId).some(isCurrent);
}

/** A missing or damaged file approves nothing. */
export const listApprovals = (appId: string): CronPreauthFingerprint[] =>
  (readStateFile(fileOf(appId), Array.isArray) ?? []).filter(Boolean);

export function forgetApprovals(appId: string): void {
  rmSync(fileOf(appId), { force: true });
}

export function withdrawApproval(appId: string, toolName: string): void {
  const kept = listApprovals(appId).filter(({ tool_name }) => tool_name !== toolName);
  if (kept.length === 0) forgetApprovals(appId);
  else replaceFileSync(fileOf(appId), JSON.stringify(kept));
}

const fingerprintOf = (appId: string, toolName: string, sideEffectTag: string) =>
  computeCronPreauthFingerprint({
    appId,
    installDir: resolveActiveDir(appId),
    toolName,
    sideEffectTag,
  });

const fileOf = (appId: string) =>
  join(getUserDataDir(), 'runtime', 'cron-approvals', `${sanitizeAppId(appId)}.json`);
