import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

/** An approval request is denied when it goes unanswered for this long. */
export const APPROVAL_TIMEOUT_MS = 60_000;

/** `once` for this call, `session` also for later calls of the same program. */
export type CommandApprovalDecision = 'once' | 'session' | 'deny';

export interface CommandApprovalCalls {
  'command-approval:respond': (answer: {
    reqId: string;
    decision: CommandApprovalDecision;
  }) => { ok: true } | Failure;
}

export interface CommandApprovalPushes {
  /** Without a title, it is about a command. */
  'command-approval:request': { reqId: string; displayLine: string; title?: string };
}

declare module './index.ts' {
  interface Calls extends CommandApprovalCalls {}
  interface Pushes extends CommandApprovalPushes {}
}

export const commandApprovalApi = {
  commandApproval: {
    onRequest: on('command-approval:request', 'ignore'),
    respond: call('command-approval:respond'),
  },
};
