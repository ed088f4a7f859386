// The shell's answers to consent requests, and its probe of an app's server.
import { CONFIRM_OUTCOMES, type InlineConfirmReply } from '../../contracts/ipc/app-tools.ts';
import { isOneOf, isText } from '../../contracts/records.ts';
import { type Caller, handle, handleFrom, handleOrReject } from '../ipc/registry.ts';
import { decideExposure } from './exposure.ts';
import { getSandboxHeartbeatBroker } from './heartbeat-broker.ts';
import { getDesktopInlineConfirmHandle } from './inline-confirm.ts';

export function registerShellChannels(): void {
  handleOrReject('kivoagent:mcp:inline-confirm-pending', () =>
    getDesktopInlineConfirmHandle().listPending(),
  );
  handleFrom('kivoagent:mcp:inline-confirm-reply', ['shell'], (caller, reply) => {
    const error = takeReply(caller, reply);
    return error ? ({ ok: false, error } as const) : ({ ok: true } as const);
  });
  handleOrReject('kivoagent:mcp:exposure-reply', decideExposure);
  handle('kivoagent:mcp:probe-sandbox', (request) => {
    if (!isText(request?.appId)) throw new Error('INVALID_INPUT: appId required');
    return { ok: true, event: getSandboxHeartbeatBroker().probe(request.appId) };
  });
}

/** Returns the error, if the reply is refused. */
function takeReply({ frameId }: Caller, reply: InlineConfirmReply): string | undefined {
  if (!isText(reply?.requestId)) return 'INVALID_INPUT: requestId required';
  if (!isOneOf(CONFIRM_OUTCOMES, reply.outcome)) {
    return 'INVALID_INPUT: outcome must be approved/rejected/timeout';
  }
  const confirmations = getDesktopInlineConfirmHandle();
  if (confirmations.resolveFromRenderer(reply)) return undefined;
  const ids = confirmations.listPending().map(({ requestId }) => requestId);
  const listed = ids.slice(0, 4).join(',') + (ids.length > 4 ? '…' : '');
  console.warn(
    `[inline-confirm] orphaned-reply requestId=${reply.requestId} outcome=${reply.outcome} sender=${frameId} pending=${ids.length} (${listed})`,
  );
  return 'NO_PENDING_REQUEST';
}
