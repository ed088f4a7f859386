import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

/** `once` for this call, `session` also for later calls of the same program. */
export type CommandApprovalDecision = 'once' | 'session' | 'deny';

export interface CommandApprovalCalls {
  /** The question is on the screen. Only now does the time for an answer begin. */
  'command-approval:shown': (reqId: string) => void;
  'command-approval:respond': (answer: {
    reqId: string;
    decision: CommandApprovalDecision;
  }) => { ok: true } | Failure;
}

export interface CommandApprovalPushes {
  /** Without a title, it is about a command. */
  'command-approval:request': {
    reqId: string;
    displayLine: string;
    title?: string;
    /** A stranger may be behind it, so "Deny" is selected at first. */
    isDenyFirst?: boolean;
  };
  /** Nobody waits for the answer any more. */
  'command-approval:closed': { reqId: string };
}

declare module './index.ts' {
  interface Calls extends CommandApprovalCalls {}
  interface Pushes extends CommandApprovalPushes {}
}

export const commandApprovalApi = {
  commandApproval: {
    onRequest: on('command-approval:request', 'ignore'),
    onClosed: on('command-approval:closed', 'ignore'),
    shown: call('command-approval:shown'),
    respond: call('command-approval:respond'),
  },
};
