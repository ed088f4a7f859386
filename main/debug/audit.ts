// One line in the app's debug-audit.jsonl for each check, inspection and simulation from outside.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppContainerDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { originalIdOf } from '../app-home/trial-copies.ts';
import { appendJsonlEvent } from '../logs/envelope.ts';
import { getLogFacade, getSeqAllocator } from '../logs/services.ts';
import { hideTypedPasswords } from '../logs/typed-passwords.ts';
import type { LimitedChannel } from './rate-limits.ts';

export interface DebugCaller {
  caller: 'ipc' | 'http';
  leaseId?: string | undefined;
}

export interface AuditedReply {
  ok: boolean;
  run_id?: string;
  errorCode?: string;
  error?: { errorCode: string };
}

interface AuditedCall extends DebugCaller {
  options: unknown;
  reply: AuditedReply;
}

/** Never throws. */
export function recordDebugAudit(
  appId: unknown,
  action: LimitedChannel,
  { caller, leaseId, options, reply }: AuditedCall,
): void {
  const safeId = typeof appId === 'string' ? sanitizeAppId(originalIdOf(appId)) : '';
  // Writing the line would create the folder of an unknown app.
  if (/^\.*$/.test(safeId) || !existsSync(getAppContainerDir(safeId))) return;
  try {
    appendJsonlEvent(getSeqAllocator(), 'debug-audit', {
      app_id: safeId,
      app_rev: getLogFacade().getAppRevSnapshot(safeId),
      source: 'main',
      event_type: 'debug_audit',
      payload: {
        action,
        caller,
        ok: reply.ok,
        errorCode: reply.error?.errorCode ?? reply.errorCode,
        leaseId: leaseId ? `${leaseId.slice(0, 8)}…` : undefined,
        optsHash: hashOptions(safeId, options),
        runId: reply.ok && action !== 'simulate' ? reply.run_id : undefined,
      },
    });
  } catch (error) {
    console.warn(`[debug-audit] append failed for ${safeId}/${action}:`, messageOf(error));
  }
}

function hashOptions(appId: string, options: unknown): string {
  try {
    // A hash that covers a password would let a reader test guesses.
    const safe = hideTypedPasswords(appId, options ?? null);
    const text = typeof safe === 'string' ? safe : JSON.stringify(safe);
    return createHash('sha1').update(text).digest('hex').slice(0, 16);
  } catch {
    return 'sha1:unhashable';
  }
}
