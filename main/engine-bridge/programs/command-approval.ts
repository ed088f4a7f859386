// Asks the user whether a program may run. One prompt at a time.
import { randomUUID } from 'node:crypto';
import type {
  CommandApprovalDecision,
  CommandApprovalPushes,
} from '../../../contracts/ipc/command-approval.ts';
import { isOneOf } from '../../../contracts/records.ts';
import { getMainWindow } from '../../core/main-window.ts';
import { pushToShell } from '../../ipc/push.ts';
import { handle, handleOrReject } from '../../ipc/registry.ts';

type Question = Omit<CommandApprovalPushes['command-approval:request'], 'reqId'>;

const APPROVAL_TIMEOUT_MS = 60_000;
/** Another question can stand in the prompt's place until the user comes back. */
const PLACE_TIMEOUT_MS = 10 * 60_000;

const decisions: readonly CommandApprovalDecision[] = ['once', 'session', 'deny'];
const pending = new Map<
  string,
  { settle(decision: CommandApprovalDecision): void; noteShown(): void }
>();
let lastPrompt: Promise<unknown> = Promise.resolve();

/**
 * Never throws. Undefined if nobody has answered, which allows nothing but is not the user's no either.
 * An aborted signal withdraws the question.
 */
export function requestCommandApprovalFromRenderer(
  question: Question,
  signal?: AbortSignal,
): Promise<CommandApprovalDecision | undefined> {
  const answer = lastPrompt.then(() => promptUser(question, signal));
  lastPrompt = answer;
  return answer;
}

async function promptUser(
  question: Question,
  signal?: AbortSignal,
): Promise<CommandApprovalDecision | undefined> {
  const window = getMainWindow();
  if (!window || signal?.aborted) return undefined;
  const reqId = `cmd-approval-${randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<CommandApprovalDecision | undefined>();
  const giveUp = () => resolve(undefined);
  const offClosed = window.on('closed', giveUp);
  signal?.addEventListener('abort', giveUp);
  let timer = setTimeout(giveUp, PLACE_TIMEOUT_MS);
  const endUnanswered = () => {
    console.warn(
      `[command-approval] auto-deny after ${APPROVAL_TIMEOUT_MS}ms (no renderer response): ${question.displayLine.slice(0, 120)}`,
    );
    giveUp();
  };
  pending.set(reqId, {
    settle: resolve,
    noteShown() {
      clearTimeout(timer);
      timer = setTimeout(endUnanswered, APPROVAL_TIMEOUT_MS);
    },
  });
  // The card is in the chat's own frame if the chat has one.
  pushToShell('command-approval:request', { reqId, ...question });
  const decision = await promise;
  clearTimeout(timer);
  offClosed();
  signal?.removeEventListener('abort', giveUp);
  pending.delete(reqId);
  if (!decision) pushToShell('command-approval:closed', { reqId });
  return decision;
}

export function registerCommandApprovalIPC(): void {
  handleOrReject('command-approval:shown', (reqId) => pending.get(reqId)?.noteShown());
  handle('command-approval:respond', ({ reqId, decision }) => {
    if (!reqId) throw new Error('missing reqId');
    const request = pending.get(reqId);
    if (!request) throw new Error('unknown reqId');
    pending.delete(reqId);
    request.settle(isOneOf(decisions, decision) ? decision : 'deny');
    return { ok: true };
  });
}
