// The host's half of the engine's `a2a_delegate` tool.
import type { A2ADelegateHandler } from '@kivostrell/kivoagent';
import { MAIN_PARTICIPANT, makeA2AId } from '../../contracts/a2a/records.ts';
import { BROWSER_KIVOAPP_IDS } from '../../contracts/browser/app-ids.ts';
import type { A2AService } from './a2a-service.ts';

export function createA2ADelegateHandler(
  loadService: () => Promise<A2AService>,
): A2ADelegateHandler {
  return {
    async listTargets({ op }) {
      // Requests go out in the main chat's name, and an app can start the other kinds of run.
      if (op !== 'chat') return [];
      const { registry } = await loadService();
      return registry.list().flatMap(({ participant, runtimeOwner, mounted, capability }) => {
        const { appId, displayName } = participant;
        if (!appId || runtimeOwner !== 'platform' || mounted === false) return [];
        const appName = displayName || appId;
        const asksItself = BROWSER_KIVOAPP_IDS.includes(appId);
        return {
          ...{ appId, appName },
          ...(capability && { description: capability }),
          ...(asksItself && { asksItself }),
        };
      });
    },

    async delegate({ appId, appName, requestText, signal, heartbeat }) {
      const service = await loadService();
      if (signal.aborted) return { error: `Delegation to "${appName}" was cancelled before send.` };
      const correlationId = makeA2AId('corr');
      const to = { kind: 'app', appId, displayName: appName } as const;
      const ack = service.send({ from: MAIN_PARTICIPANT, to, text: requestText, correlationId });
      if (ack.status === 'rejected') {
        return { error: `Could not deliver the request to "${appName}": ${ack.reason}.` };
      }
      const completion = await service
        .waitForCompletion(correlationId, signal, heartbeat)
        .catch(() => undefined);
      if (!completion) {
        if (signal.reason?.name !== 'TimeoutError') service.withdraw(ack.messageId);
        return { error: `Delegation to "${appName}" was cancelled or timed out.` };
      }
      if (completion.status === 'completed') return { text: completion.text };
      return { error: completion.text || `App-agent "${appName}" reported a failure.` };
    },
  };
}
