// What travels on the agent-to-agent bus. Every event is also one line of its journal.

export interface A2AParticipant {
  kind: 'main' | 'app';
  appId?: string | undefined;
  displayName: string;
}

export const MAIN_PARTICIPANT: A2AParticipant = { kind: 'main', displayName: 'Main Chat' };

/** One request. */
export interface A2AMessageEnvelope {
  id: string;
  correlationId: string;
  channelId: string;
  parentMessageId?: string | undefined;
  from: A2AParticipant;
  to: A2AParticipant;
  text: string;
  priority: string;
  createdAt: number;
  /** The bus accepts one message per key. */
  idempotencyKey: string;
  context?:
    | {
        kind: 'conversation';
        mainAgentId?: string | undefined;
        appId?: string | undefined;
        /** The main chat's conversation in which the user sent it. */
        sessionId?: string | undefined;
        /** What the user has attached to it. */
        files?: { path: string; originalName?: string | undefined }[] | undefined;
      }
    | undefined;
}

/** The service supplies whatever a sender leaves out. */
export type A2ADraft = Pick<A2AMessageEnvelope, 'from' | 'to' | 'text'> &
  Partial<A2AMessageEnvelope>;

export type A2ACompletionStatus = 'completed' | 'failed';

/** The answer to one request. */
export interface A2ACompletion {
  messageId: string;
  correlationId: string;
  channelId: string;
  from: A2AParticipant;
  to: A2AParticipant;
  status: A2ACompletionStatus;
  text: string;
  createdAt: number;
}

export type A2AMessageStatus =
  'pending' | 'delivered' | 'claimed' | 'running' | A2ACompletionStatus | 'cancelled';

type A2ADeliveryRejectReason = 'missing_target' | 'unsupported_target' | 'no_platform_owner';

export interface A2ADeliveryAck {
  messageId: string;
  /** `queued`: the bus already holds this request. */
  status: 'delivered' | 'queued' | 'rejected';
  reason?: A2ADeliveryRejectReason;
  candidates?: A2AParticipant[];
}

export interface A2AClaimAck {
  messageId: string;
  status: 'claimed' | 'already_claimed' | 'not_found' | 'not_claimable';
  claimedBy?: A2AParticipant;
  claimedAt?: number;
}

export type A2AEvent =
  | { type: 'message'; envelope: A2AMessageEnvelope }
  | { type: 'status'; messageId: string; status: A2AMessageStatus; at: number }
  | { type: 'delivery_ack'; ack: A2ADeliveryAck }
  | { type: 'claim_ack'; ack: A2AClaimAck }
  | { type: 'completion'; completion: A2ACompletion };

/** Entries that an app's agent keeps of its exchanges. Each exchange makes at least one. */
export const MAX_A2A_HISTORY = 50;

/** The messages named here, all unfinished ones, and the latest of the app or of everybody. */
export interface A2AEventQuery {
  messageIds?: string[];
  appId?: string;
}

/** Only `platform` agents, which the desktop runs, can be addressed. */
type A2ARuntimeOwner = 'platform' | 'legacy_embedded' | 'none';

export interface A2ARegisteredParticipant {
  participant: A2AParticipant;
  aliases: string[];
  runtimeOwner: A2ARuntimeOwner;
  /** Whether the app is open in the shell. Absent counts as open. */
  mounted?: boolean;
  /** One line on what the agent does. */
  capability?: string;
}

export type A2AResolveResult =
  | { status: 'ok'; participant: A2AParticipant }
  | { status: A2ADeliveryRejectReason | 'ambiguous_target'; candidates?: A2AParticipant[] };

export const makeA2AId = (kind: 'msg' | 'corr') => `a2a_${kind}_${crypto.randomUUID()}`;

export const isTerminalStatus = (status: string): boolean =>
  status === 'completed' || status === 'failed' || status === 'cancelled';

export const isSameParticipant = (one: A2AParticipant, other: A2AParticipant): boolean =>
  one.kind === other.kind && (one.kind === 'main' || one.appId === other.appId);

export function channelBetween(from: A2AParticipant, to: A2AParticipant): string {
  if (from.kind === 'main') return `a2a_chan_main_${to.appId ?? 'app'}`;
  return `a2a_chan_app_${from.appId}_${to.kind === 'main' ? 'main' : (to.appId ?? 'unknown')}`;
}

/** The target's answer to an envelope. */
export function completionOf(
  { id, correlationId, channelId, from, to }: A2AMessageEnvelope,
  status: A2ACompletionStatus,
  text: string,
): A2ACompletion {
  const createdAt = Date.now();
  return { messageId: id, correlationId, channelId, from: to, to: from, status, text, createdAt };
}

export function messageIdOf(event: A2AEvent): string {
  switch (event.type) {
    case 'message':
      return event.envelope.id;
    case 'status':
      return event.messageId;
    case 'completion':
      return event.completion.messageId;
    default:
      return event.ack.messageId;
  }
}
