// Hands an error that the main process has picked for repair to the agent's debug workflow.
import type { KivoAgentOp } from '../../contracts/engine/vocabulary.ts';
import type { DebugTriggerPayload } from '../../contracts/ipc/debug.ts';
import { commentSafeJson } from '../../contracts/markers/grammar.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';

export function initDebugTriggerListener(
  send: (text: string, appId: string, op: KivoAgentOp) => void,
): void {
  desktopAPI()?.onDebugTrigger?.((trigger) => {
    if (useKivoAgentBridge.getState().configured)
      send(describeTrigger(trigger), trigger.appId, 'debug');
  });
}

function describeTrigger({ appId, attempt, error }: DebugTriggerPayload): string {
  return [
    `<!--KIVO_DEBUG_TRIGGER:${commentSafeJson({ appId, attempt, signature: error.signature })}-->`,
    `Runtime error detected in ${appId} (attempt ${attempt}).`,
    '',
    '```json',
    JSON.stringify({ attempt, error }, null, 2),
    '```',
    '',
    'Run the kivostrell-debug workflow: parse the payload, read runtime-errors.jsonl + feedback.jsonl for the signature, check escalation gate, diagnose + submit KivoEditPatch.',
  ].join('\n');
}
