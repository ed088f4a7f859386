// What the page asks of the engine: to run a message, and to stop.
import type { Interruption } from '@kivostrell/kivoagent/events';
import { desktopAPI } from '../desktop-api.ts';
import { creationTime } from '../store/chat/message.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { isDeliveryRepair } from './app-ready.ts';
import type { PendingRun } from './run-types.ts';

export function requestRun(run: PendingRun) {
  const { runId, message, appId, op, agentId, source, runContext, isResume } = run;
  const { holdsAppText, pastedTexts, messageId = '' } = run;
  desktopAPI()
    ?.trackEvent?.('agent_run', {
      appId: appId.slice(0, 64),
      op: op.slice(0, 32),
      agentId: agentId.slice(0, 64),
    })
    .catch(() => {});
  return desktopAPI()?.kivoagentRun?.({
    message,
    appId,
    op,
    ...(isResume && { kind: 'resume' }),
    ...(isDeliveryRepair(run) && { kind: 'repair' }),
    ...(source === 'feedback' && { isUnattended: true }),
    routeAgentId: agentId,
    runId,
    writtenAt: creationTime(messageId),
    locale: useUIStore.getState().locale,
    ...(runContext !== undefined && { runContext }),
    ...(holdsAppText && { holdsAppText }),
    ...(pastedTexts && { pastedTexts }),
  });
}

export function requestAbort(cause?: Interruption): void {
  desktopAPI()
    ?.kivoagentAbort?.(cause)
    .catch(() => {});
}
