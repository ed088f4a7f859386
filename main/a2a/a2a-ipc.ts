import { randomUUID } from 'node:crypto';
import { invokeFailure } from '../../contracts/mcp/invoke.ts';
import { isQuitting } from '../core/quitting.ts';
import { handleFrom, handleOrReject, receive } from '../ipc/registry.ts';
import { invokeAppTool } from '../mcp-proxy/entry.ts';
import { getA2AService } from './a2a-service.ts';

/** Senders and claimants are named in the messages, which is why only the shell is heard. */
export function registerA2AIpc(): void {
  const service = getA2AService();
  const { bus, registry } = service;
  handleOrReject('a2a:sync-participants', (apps) => service.syncParticipants(apps));
  handleOrReject('a2a:list-participants', () => registry.list());
  handleOrReject('a2a:resolve', (target) => registry.resolveMention(target));
  handleOrReject('a2a:send', (draft) => service.send(draft));
  handleOrReject('a2a:list-pending', (target) => bus.listPending(target));
  handleOrReject('a2a:list-completions', () => bus.listCompletions());
  handleOrReject('a2a:list-events', (query) => bus.listEvents(query));
  handleOrReject('a2a:claim', (messageId, claimant) =>
    // Quitting stops the running task, and the next one must wait for the next start.
    isQuitting() ? { messageId, status: 'not_claimable' } : bus.claim(messageId, claimant),
  );
  handleOrReject('a2a:withdraw', (messageId) => service.withdraw(messageId));
  handleOrReject('a2a:complete', (completion) => bus.complete(completion));
  receive('a2a:activity', (_caller, correlationId) => service.reportActivity(correlationId));

  handleFrom('a2a:invoke-app-tool', ['shell', 'app'], (caller, appId, toolName, args) => {
    const invokeId = randomUUID();
    // No consent is asked here, so an app reaches only its own tools.
    if (caller.kind === 'app' && caller.appId !== appId) {
      const refusal = 'PERMISSION_DENIED: an app can only call its own tools';
      return invokeFailure(invokeId, 'SANDBOX_CRASHED', refusal);
    }
    return invokeAppTool(appId, { invokeId, toolName, args, timestamp: Date.now() });
  });
}
