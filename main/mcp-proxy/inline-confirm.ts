// Asks the user before a tool of an app writes, executes or tells another app of its data. There is
// no time limit.
import { randomUUID } from 'node:crypto';
import type {
  ConfirmDecisionLite,
  ConfirmRequestLite,
  InlineConfirmReply,
  InlineConfirmRequestEnvelope,
} from '../../contracts/ipc/app-tools.ts';
import { POP_UP_REFUSAL } from '../../contracts/review/trial-errors.ts';
import { isUnattended } from '../app-access/unattended.ts';
import { getMainWindow } from '../core/main-window.ts';
import { pushToShell } from '../ipc/push.ts';
import { getToolGrants, type ToolGrant } from './tool-grants.ts';

interface PendingEntry {
  envelope: InlineConfirmRequestEnvelope;
  settle(decision: ConfirmDecisionLite): void;
}

const rejected = (reason: string): ConfirmDecisionLite => ({ outcome: 'rejected', reason });

let handle: DesktopConfirmWaitHandle | undefined;
export const getDesktopInlineConfirmHandle = () => (handle ??= new DesktopConfirmWaitHandle());

class DesktopConfirmWaitHandle {
  readonly #pending = new Map<string, PendingEntry>();

  /** Never rejects. */
  async request(request: ConfirmRequestLite, signal?: AbortSignal): Promise<ConfirmDecisionLite> {
    if (signal?.aborted) return rejected('signal_pre_aborted');
    if (this.isApproved(request)) return { outcome: 'approved' };
    const { caller } = request;
    if (caller?.kind === 'app' && isUnattended(caller.appId)) return rejected(POP_UP_REFUSAL);
    if (!getMainWindow()) return rejected('no_renderer_available');

    const envelope = { ...request, requestId: randomUUID() };
    const { promise, resolve } = Promise.withResolvers<ConfirmDecisionLite>();
    const onAbort = () => this.#dismiss(envelope.requestId, 'agent_aborted');
    const settle = (decision: ConfirmDecisionLite) => {
      this.#pending.delete(envelope.requestId);
      signal?.removeEventListener('abort', onAbort);
      resolve(decision);
    };
    this.#pending.set(envelope.requestId, { envelope, settle });
    signal?.addEventListener('abort', onAbort);
    pushToShell('kivoagent:mcp:inline-confirm-request', envelope);
    return promise;
  }

  isApproved(request: ConfirmRequestLite): boolean {
    return getToolGrants().has(grantFor(request));
  }

  /** False if no request waits under the reply's id. */
  resolveFromRenderer(reply: InlineConfirmReply): boolean {
    const { requestId, outcome, retryToken, reason, remember } = reply;
    const entry = this.#pending.get(requestId);
    if (!entry) return false;
    if (outcome === 'approved' && (remember === 'session' || remember === 'always')) {
      getToolGrants().add(grantFor(entry.envelope), remember);
    }
    entry.settle({ outcome, ...(retryToken && { retryToken }), ...(reason && { reason }) });
    return true;
  }

  /** Oldest first. */
  listPending(): InlineConfirmRequestEnvelope[] {
    return [...this.#pending.values()].map(({ envelope }) => envelope);
  }

  /** Rejects the waiting requests, or those for one app's tools. Returns their number. */
  abortAllPending(reason: string, appId?: string): number {
    const waiting = this.listPending().filter(
      (request) => (appId ?? request.appId) === request.appId,
    );
    for (const { requestId } of waiting) this.#dismiss(requestId, reason);
    return waiting.length;
  }

  #dismiss(requestId: string, reason: string): void {
    this.#pending.get(requestId)?.settle(rejected(reason));
    pushToShell('kivoagent:mcp:inline-confirm-dismiss', { requestId });
  }
}

/**
 * What is allowed to the main chat is not allowed to an app's chat, whose prompts the app writes. To
 * read is allowed for all tools of an app at once.
 */
function grantFor({
  appId,
  toolName,
  kind,
  op = 'app-chat',
  caller,
}: ConfirmRequestLite): ToolGrant {
  const callerAppId = caller?.kind === 'app' ? caller.appId : undefined;
  const tools = kind === 'read' ? '*' : toolName;
  return { appId, subject: `${caller?.kind ?? op}:${kind}:${tools}`, callerAppId };
}
