// Applies the patch that a ready marker may carry, before the app is checked.
import type { KivoEditPatch } from '../../../contracts/edit-patch/patch.ts';
import type { KivoAgentOp } from '../../../contracts/engine/vocabulary.ts';
import { commentSafeJson } from '../../../contracts/markers/grammar.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isText } from '../../../contracts/records.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { logFeedback } from '../../log-client.ts';
import { normalizeIncomingEditPatch } from './normalize-patch.ts';

export type ReadyMarker = Record<string, unknown>;

/** Why an announced app was not installed. */
export interface Refusal {
  /** One line each, for the user. */
  problems: string[];
  /** Absent if the agent can do nothing about it. */
  feedback?: string;
}

/** A marker that was written before the patch that it announces existed. */
export function refusePlaceholder(
  appId: string,
  { contentHash }: ReadyMarker,
): Refusal | undefined {
  if (!isText(contentHash) || !/^pending-[\w-]+-patch$/i.test(contentHash)) return undefined;
  return {
    problems: [
      `Skill emitted a placeholder KIVO_APP_READY (${contentHash}) without a real patch. Update pipeline incomplete.`,
    ],
    feedback: withMarker(
      { type: 'install_rejected', appId, reason: contentHash },
      'KIVO_APP_READY was emitted with a placeholder contentHash before a real editPatch was produced. The install gate rejected it. Only emit KIVO_APP_READY when a real patch is ready.',
    ),
  };
}

export async function applyMarkerPatch(
  appId: string,
  op: KivoAgentOp,
  marker: ReadyMarker,
): Promise<Refusal | undefined> {
  if (!marker.editPatch) return undefined;
  const refuse = (errorType: string, error: string, advice: string) => ({
    problems: [`patch: ${errorType}`],
    feedback: withMarker({ type: 'patch_apply_failed', appId, errorType, error }, advice),
  });
  let patch: KivoEditPatch;
  try {
    patch = await normalizeIncomingEditPatch(appId, marker.editPatch);
  } catch (thrown) {
    const error = messageOf(thrown);
    console.warn(`[KivoAgent] Unsupported editPatch for ${appId}: ${error}`);
    const advice = `Patch payload was ignored because its structure is unsupported: ${error}. Resubmit a standard editPatch object with base_revision + operations[] using replace/append/prepend/delete only.`;
    return refuse('invalid_patch_shape', error, advice);
  }

  const reportDebugResult = beginDebugAttempt(appId, op, marker, patch.ai_summary || 'patch');
  try {
    const reply = await desktopAPI()?.editPatchApply?.(appId, patch);
    if (!reply) throw new Error('editPatch applier missing');
    if (!reply.ok) {
      const { errorType, error } = reply;
      reportDebugResult?.('failed', `${errorType}: ${error}`);
      const advice = `Patch apply failed (${errorType}): ${error}. Re-probe the target, regenerate base_revision, and resubmit a corrected editPatch.`;
      return refuse(errorType, error, advice);
    }
    const facts = `${reply.appliedOps} ops, rev=${reply.newAppRev}`;
    reportDebugResult?.('resolved', `applied ${facts}`);
    console.log(`[KivoAgent] editPatch applied: ${appId} (${facts})`);
    return undefined;
  } catch (error) {
    console.error(`[KivoAgent] editPatch failed for ${appId}:`, error);
    reportDebugResult?.('failed', `exception: ${messageOf(error)}`);
    return { problems: [`patch exception: ${messageOf(error)}`] };
  }
}

/** Logged up front, so that an attempt counts even if it fails. Returns the logger of its result. */
export function beginDebugAttempt(
  appId: string,
  op: KivoAgentOp,
  marker: ReadyMarker,
  fix: string,
) {
  if (op !== 'debug' && op !== 'monitor') return undefined;
  // Never derived from the summary, which would make every retry look like a new error.
  const signature = isText(marker.signature) ? marker.signature : 'unknown';
  logFeedback(appId, {
    event_type: 'debug_attempt',
    signature,
    fix,
    attempt: Number(marker.attempt) || 1,
    source: op,
    result: 'submitted',
  });
  return (result: 'resolved' | 'failed', notes: string) => {
    const version = (result === 'resolved' && Number(marker.version)) || undefined;
    logFeedback(appId, { event_type: 'debug_result', signature, result, notes, version });
    // Frees the repair queue's slot in the main process.
    desktopAPI()
      ?.repairMarkCompleted?.(appId, signature, result)
      .catch(() => {});
  };
}

const withMarker = (facts: object, text: string) =>
  `<!--KIVO_FEEDBACK:${commentSafeJson(facts)}-->\n${text}`;
