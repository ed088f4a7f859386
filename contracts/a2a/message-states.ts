// Folds bus events into the state of each message, for the bus itself and for its mirror in the shell.
import {
  type A2ACompletion,
  type A2AEvent,
  type A2AMessageEnvelope,
  type A2AMessageStatus,
  type A2AParticipant,
  isTerminalStatus,
  messageIdOf,
} from './records.ts';

export interface A2AState {
  envelope: A2AMessageEnvelope;
  status: A2AMessageStatus;
  claimedBy?: A2AParticipant;
  completion?: A2ACompletion;
}

/** Returns the state of the event's message, or undefined when that message is unknown. */
export function applyA2AEvent(
  states: Map<string, A2AState>,
  event: A2AEvent,
): A2AState | undefined {
  if (event.type === 'message') {
    states.set(event.envelope.id, { envelope: event.envelope, status: 'pending' });
  }
  const state = states.get(messageIdOf(event));
  if (!state) return undefined;
  if (event.type === 'status') state.status = event.status;
  if (event.type === 'claim_ack' && event.ack.claimedBy) state.claimedBy = event.ack.claimedBy;
  if (event.type === 'completion') state.completion = event.completion;
  return state;
}

export const isUnfinished = ({ status, completion }: A2AState): boolean =>
  !completion && !isTerminalStatus(status);
