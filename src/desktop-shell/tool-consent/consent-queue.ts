// The tool calls that wait for the user's consent, oldest first.
import { create } from 'zustand';
import type {
  InlineConfirmReply,
  InlineConfirmRequestEnvelope,
} from '../../../contracts/ipc/app-tools.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isOneOf, isText } from '../../../contracts/records.ts';
import { desktopAPI } from '../../desktop-api.ts';

type McpPermissionDecision = 'once' | 'session' | 'always' | 'deny';

const MAX_QUEUE_LEN = 5;

export const useConsentQueue = create<{ requests: InlineConfirmRequestEnvelope[] }>(() => ({
  requests: [],
}));

/** Also takes in the requests that were pushed before this page loaded. */
export function followConsentRequests(): () => void {
  const api = desktopAPI();
  const stops = [
    api?.onMcpInlineConfirmRequest?.(enqueue),
    api?.onMcpInlineConfirmDismiss?.(({ requestId }) => remove(requestId)),
  ];
  void api?.mcpInlineConfirmPending?.().then((pending) => pending.forEach(enqueue));
  return () => {
    for (const stop of stops) stop?.();
  };
}

export function decide(
  { requestId, retryToken }: InlineConfirmRequestEnvelope,
  decision: McpPermissionDecision,
): void {
  remove(requestId);
  const request = { requestId, ...(retryToken && { retryToken }) };
  if (decision === 'deny') reply({ ...request, outcome: 'rejected', reason: 'user_denied' });
  else if (decision === 'once') reply({ ...request, outcome: 'approved' });
  else reply({ ...request, outcome: 'approved', remember: decision });
}

/** A request that cannot be shown is rejected, because its caller waits without limit. */
function enqueue(request: InlineConfirmRequestEnvelope): void {
  const { requests } = useConsentQueue.getState();
  const requestId = request?.requestId;
  if (requests.some((queued) => queued.requestId === requestId)) return;
  if (isWellFormed(request) && requests.length < MAX_QUEUE_LEN) {
    useConsentQueue.setState({ requests: [...requests, request] });
    return;
  }
  const reason = isWellFormed(request) ? 'queue_full' : 'malformed_request';
  console.warn(`[inline-confirm] dropped ${requestId}: ${reason}`);
  if (isText(requestId)) reply({ requestId, outcome: 'rejected', reason });
}

function isWellFormed(request: InlineConfirmRequestEnvelope | undefined): boolean {
  const { requestId, toolUseId, appId, toolName, kind, op } = request ?? {};
  return (
    [requestId, toolUseId, appId, toolName].every(isText) &&
    isOneOf(['read', 'write', 'exec'], kind) &&
    isOneOf(['chat', 'app-chat'], op ?? 'app-chat')
  );
}

function remove(requestId: string): void {
  useConsentQueue.setState(({ requests }) => ({
    requests: requests.filter((request) => request.requestId !== requestId),
  }));
}

function reply(answer: InlineConfirmReply): void {
  desktopAPI()
    ?.mcpInlineConfirmReply?.(answer)
    .catch((error) => console.warn('[inline-confirm] reply failed:', messageOf(error)));
}
