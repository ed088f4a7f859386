// The end of a run that has passed its self-test: a new app gets its main copy, and the run is sealed.
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import type { AuthoringOp } from '../../contracts/authoring/commands.ts';
import { appendWorkflowEvent, writeRunState } from '../../contracts/authoring/run-log.ts';
import { getRunPaths } from '../../contracts/authoring/workspace.ts';
import { callBridge } from '../../contracts/cli-bridge/client.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import type { DeliveryTarget } from './delivery-target.ts';

type PromotionResult =
  /** `restored`: the edit has made the branch copy equal to the main copy. */
  { ok: true; state: 'created' | 'edited' | 'restored' } | { ok: false; error: string };

/** An app that has a main copy is left alone: merging an edit is the user's decision. */
export async function promoteCreatedBranchToMain(
  target: DeliveryTarget,
  planId: string | null = null,
): Promise<PromotionResult> {
  const { server, runId, installedAppId: appId, signal } = target;
  const { discoveryPath } = server.config;
  const info = await callBridge('appInfo', { appId, discoveryPath, signal });
  signal.throwIfAborted();
  if (!info.ok) return { ok: false, error: info.error };
  if (info.json.hasMain) {
    const input = { installMode: 'main' as const };
    const main = await callBridge('appInfo', { appId, discoveryPath, signal, input });
    signal.throwIfAborted();
    const isSame = main.ok && main.json.contentHash === info.json.contentHash;
    return { ok: true, state: isSame ? 'restored' : 'edited' };
  }

  target.emit('app_branch_event', { type: 'create_branch_promote_started', appId, planId });
  const reply = await requestPromotion(discoveryPath, { appId, runId, planId });
  if (!reply.ok) {
    const { error, status } = reply;
    target.emit('app_branch_event', { type: 'create_branch_promote_failed', appId, error, status });
    return { ok: false, error };
  }
  const result = reply.json;
  target.emit('app_branch_event', { type: 'create_branch_promote_completed', appId, result });
  return { ok: true, state: 'created' };
}

/** Not abortable: the desktop would finish the merge anyway, and the run must know the result. */
export function requestPromotion(
  discoveryPath: string,
  { appId, ...input }: { appId: string; runId: string; planId: string | null },
) {
  return callBridge('promote', { appId, discoveryPath, input });
}

/** Takes the installed id. Never rejects. */
export async function sealAuthoringRunState(appId: string, runId: string, op: AuthoringOp) {
  try {
    const { runStatePath, eventsPath } = getRunPaths(appId, runId);
    const ids = { appId, runId, sessionId: readSessionId(runStatePath, runId) ?? runId };
    const ts = new Date().toISOString();
    await writeRunState(runStatePath, { ...ids, state: 'Sealed' }, ts);
    appendWorkflowEvent(eventsPath, {
      ...ids,
      ts,
      source: 'sdk-iframe',
      type: 'terminate',
      op,
      ok: true,
      runState: 'Sealed',
      reason: 'sdk_final_gates_passed',
    });
  } catch (error) {
    console.warn(
      `[chat] failed to seal authoring run-state appId=${appId} runId=${runId}: ${messageOf(error)}`,
    );
  }
}

function readSessionId(runStatePath: string, runId: string): string | undefined {
  const state = readJsonObject(runStatePath);
  return state?.runId === runId && isText(state.sessionId) ? state.sessionId : undefined;
}
