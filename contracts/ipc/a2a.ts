// The agent-to-agent bus. Only the shell may use these channels, except where noted.
import type {
  A2AClaimAck,
  A2ACompletion,
  A2ADeliveryAck,
  A2ADraft,
  A2AEvent,
  A2AEventQuery,
  A2AMessageEnvelope,
  A2AParticipant,
  A2ARegisteredParticipant,
  A2AResolveResult,
} from '../a2a/records.ts';
import type { InvokeResponse } from '../mcp/invoke.ts';
import { call, on, send } from './rows.ts';

export interface A2ACalls {
  /** Replaces all apps. Open requests to an app that no longer has an agent fail. */
  'a2a:sync-participants': (apps: A2ARegisteredParticipant[]) => void;
  'a2a:list-participants': () => A2ARegisteredParticipant[];
  'a2a:resolve': (target: string) => A2AResolveResult;
  'a2a:send': (draft: A2ADraft) => A2ADeliveryAck;
  /** Includes claimed messages. */
  'a2a:list-pending': (target?: A2AParticipant) => A2AMessageEnvelope[];
  'a2a:list-completions': () => A2ACompletion[];
  /** Without a query, every event ever written: after years of use, that takes seconds. */
  'a2a:list-events': (query?: A2AEventQuery) => A2AEvent[];
  'a2a:claim': (messageId: string, claimant: A2AParticipant) => A2AClaimAck;
  /** Fails a request, which stops its target's run. */
  'a2a:withdraw': (messageId: string) => void;
  /** Answers the completion that the bus keeps: the first one. */
  'a2a:complete': (completion: A2ACompletion) => A2ACompletion;
  /** An app's page may call this too, for its own tools. */
  'a2a:invoke-app-tool': (
    appId: string,
    toolName: string,
    args: Record<string, unknown>,
  ) => InvokeResponse;
}

export interface A2ASends {
  /** The run behind this correlation id has made progress. */
  'a2a:activity': (correlationId: string) => void;
}

export interface A2APushes {
  'a2a:event': A2AEvent;
}

declare module './index.ts' {
  interface Calls extends A2ACalls {}
  interface Sends extends A2ASends {}
  interface Pushes extends A2APushes {}
}

export const a2aApi = {
  a2aSyncParticipants: call('a2a:sync-participants'),
  a2aListParticipants: call('a2a:list-participants'),
  a2aResolve: call('a2a:resolve'),
  a2aSend: call('a2a:send'),
  a2aListPending: call('a2a:list-pending'),
  a2aListCompletions: call('a2a:list-completions'),
  a2aListEvents: call('a2a:list-events'),
  a2aClaim: call('a2a:claim'),
  a2aWithdraw: call('a2a:withdraw'),
  a2aComplete: call('a2a:complete'),
  a2aInvokeAppTool: call('a2a:invoke-app-tool'),
  a2aReportActivity: send('a2a:activity'),
  onA2AEvent: on('a2a:event', 'log'),
};
