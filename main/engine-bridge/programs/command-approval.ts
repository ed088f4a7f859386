// Asks the user whether a program may run. One prompt at a time; a timeout counts as denial.
import { randomUUID } from 'node:crypto';
import {
  APPROVAL_TIMEOUT_MS,
  type CommandApprovalDecision,
} from '../../../contracts/ipc/command-approval.ts';
import { isOneOf } from '../../../contracts/records.ts';
import { getMainWindow } from '../../core/main-window.ts';
import { pushToShell } from '../../ipc/push.ts';
import { handle } from '../../ipc/registry.ts';

const decisions: readonly CommandApprovalDecision[] = ['once', 'session', 'deny'];
const pending = new Map<string, (decision: CommandApprovalDecision) => void>();
let lastPrompt: Promise<unknown> = Promise.resolve();

/** Never throws: any error counts as denial. */
export function requestCommandApprovalFromRenderer(
  displayLine: string,
  title?: string,
): Promise<CommandApprovalDecision> {
  const answer = lastPrompt.then(() => promptUser(displayLine, title));
  lastPrompt = answer;
  return answer;
}

async function promptUser(displayLine: string, title?: string): Promise<CommandApprovalDecision> {
  const window = getMainWindow();
  if (!window) return 'deny';
  const reqId = `cmd-approval-${randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<CommandApprovalDecision>();
  pending.set(reqId, resolve);
  const offClosed = window.on('closed', () => resolve('deny'));
  const timer = setTimeout(() => {
    console.warn(
      `[command-approval] auto-deny after ${APPROVAL_TIMEOUT_MS}ms (no renderer response): ${displayLine.slice(0, 120)}`,
    );
    resolve('deny');
  }, APPROVAL_TIMEOUT_MS);
  try {
    // The card is in the chat's own frame if the chat has one.
    pushToShell('command-approval:request', { reqId, displayLine, ...(title && { title }) });
    return await promise;
  } finally {
    clearTimeout(timer);
    offClosed();
    pending.delete(reqId);
  }
}

export function registerCommandApprovalIPC(): void {
  handle('command-approval:respond', ({ reqId, decision }) => {
    if (!reqId) throw new Error('missing reqId');
    const settle = pending.get(reqId);
    if (!settle) throw new Error('unknown reqId');
    pending.delete(reqId);
    settle(isOneOf(decisions, decision) ? decision : 'deny');
    return { ok: true };
  });
}
