// Hands an installed app that starts failing to the agent, which reads its logs and repairs it.
import { type KivoAgentOp, MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import type { HealthChangeEvent } from '../../contracts/log-events.ts';
import { commentSafeJson } from '../../contracts/markers/grammar.ts';
import { desktopAPI } from '../desktop-api.ts';
import { logFeedback } from '../log-client.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';

export function initAppHealthListener(
  send: (text: string, appId: string, op: KivoAgentOp) => void,
): void {
  desktopAPI()?.onAppHealthChanged?.((change) => {
    const { appId, previous, current } = change;
    // The main chat's errors are logged under an app id, but it is no app and can't be repaired.
    if (current === 'healthy' || appId === MAIN_CHAT_APP_ID) return;
    if (!useKivoAgentBridge.getState().configured) return;
    send(describeHealthChange(change), appId, 'monitor');
    logFeedback(appId, {
      event_type: 'ai_assumption',
      topic: 'health_transition',
      assumption: `${previous} → ${current}`,
      confidence: 10,
    });
  });
}

function describeHealthChange({ appId, previous, current, snapshot }: HealthChangeEvent): string {
  const { errorCount1h, errorCount24h, crashCount, lastError } = snapshot;
  const facts = { appId, previous, current, errorCount1h, errorCount24h, crashCount };
  const latest = lastError?.message.replace(/\s+/g, ' ');
  return [
    `<!--KIVO_APP_HEALTH_CHANGED:${commentSafeJson(facts)}-->`,
    `App ${appId} status changed: ${previous} → ${current}.`,
    `Errors: ${errorCount1h} in last hour, ${errorCount24h} in 24h.`,
    ...(lastError ? [`Latest: ${latest} (signature: ${lastError.signature})`] : []),
    '',
    'Read app-health.json + runtime-errors.jsonl for context, then run the monitor/debug workflow.',
  ].join('\n');
}
