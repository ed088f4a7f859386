import type { DebugRecord } from '../../contracts/cli-bridge/messages.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { getFlags } from '../core/flags.ts';
import { BridgeError, type BridgeRequest, clamp, invalid, optionalNumber } from './http.ts';
import { runtimeEval } from './page/evidence-queue.ts';
import { requireRuntimePage } from './page/runtime-page.ts';
import type { DebugRunner } from './ports.ts';

const DEFAULT_PROBE_TIMEOUT_MS = 10_000;
const MAX_PROBE_TIMEOUT_MS = 60_000;

/** A record that reports a failure is still a completed run, so it is sent with 200. */
export function runDebug(
  runner: DebugRunner | undefined,
  { appId, input, leaseId }: BridgeRequest,
): Promise<DebugRecord> {
  requireDebugBridge();
  if (!runner) throw new BridgeError(501, 'E_UNAVAILABLE: this desktop has no debug runner');
  return runner(appId, input, { caller: 'http', leaseId });
}

export async function probePage({ appId, input }: BridgeRequest) {
  requireDebugBridge();
  if (!isText(input.script)) throw invalid('script is required');
  const requestedMs = optionalNumber(input.timeoutMs) ?? DEFAULT_PROBE_TIMEOUT_MS;
  const { page, release } = await requireRuntimePage(appId);
  try {
    const timeoutMs = clamp(requestedMs, 1, MAX_PROBE_TIMEOUT_MS);
    const value = await runtimeEval(page, input.script, 'probe', timeoutMs);
    return { ok: true, appId, value: value ?? null } as const;
  } catch (error) {
    throw new BridgeError(422, `E_SCRIPT: ${messageOf(error)}`);
  } finally {
    release();
  }
}

function requireDebugBridge(): void {
  if (getFlags().CLI_DEBUG_BRIDGE) return;
  throw new BridgeError(403, 'E_DISABLED: the flag CLI_DEBUG_BRIDGE is off in KIVOSTRELL_FLAGS');
}
