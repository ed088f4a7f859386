// An installed app that begins to fail goes to the agent, which reads its logs and repairs it.
import type { KivoAgentOp } from '../../contracts/engine/vocabulary.ts';
import type { HealthChangeEvent } from '../../contracts/log-events.ts';
import { desktopAPI } from '../desktop-api.ts';
import { logFeedback } from '../log-client.ts';
import { commentSafeJson } from './markers.ts';

let isListening = false;

export function initAppHealthListener(
  send: (text: string, appId: string, op: KivoAgentOp) => void,
): void {
  if (isListening) return;
  isListening = true;
  desktopAPI()?.onAppHealthChanged?.((change) => {
    const { appId, previous, current } = change;
    if (current === 'healthy') return;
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
  return [
    `<!--KIVO_APP_HEALTH_CHANGED:${commentSafeJson(facts)}-->`,
    `App ${appId} status changed: ${previous} → ${current}.`,
    `Errors: ${errorCount1h} in last hour, ${errorCount24h} in 24h.`,
    ...(lastError ? [`Latest: ${lastError.message} (signature: ${lastError.signature})`] : []),
    '',
    'Read app-health.json + runtime-errors.jsonl for context, then run the monitor/debug workflow.',
  ].join('\n');
}
