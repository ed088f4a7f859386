// Accepts a message once, gives it to one claimant and keeps one completion for it. Each change is in
// the journal before it takes effect, and the journal alone rebuilds the state.
import { EventEmitter } from 'node:events';
import { type A2AState, applyA2AEvent, isUnfinished } from '../../contracts/a2a/message-states.ts';
import {
  type A2AClaimAck,
  type A2ACompletion,
  type A2ADeliveryAck,
  type A2AEvent,
  type A2AEventQuery,
  type A2AMessageEnvelope,
  type A2AMessageStatus,
  type A2AParticipant,
  completionOf,
  isSameParticipant,
  MAX_A2A_HISTORY,
  messageIdOf,
} from '../../contracts/a2a/records.ts';
import type { A2AJournal } from './a2a-journal.ts';
import { A2ACompletionSchema, A2AMessageEnvelopeSchema } from './schemas.ts';

type Journal = Pick<A2AJournal, 'append' | 'readAll'>;

export class A2ABus extends EventEmitter<{ event: [A2AEvent] }> {
  readonly #journal: Journal;
  readonly #states = new Map<string, A2AState>();
  readonly #messageIdsByKey = new Map<string, string>();
  /** The whole journal, which takes long to read again. */
  readonly #events: A2AEvent[] = [];

  constructor(journal: Journal) {
    super();
    // Every delegation in flight is a listener.
    this.setMaxListeners(0);
    this.#journal = journal;
    for (const event of journal.readAll()) this.#apply(event);
  }

  send(given: A2AMessageEnvelope): A2ADeliveryAck {
    const envelope = A2AMessageEnvelopeSchema.parse(given);
    const heldId =
      this.#messageIdsByKey.get(envelope.idempotencyKey) ?? this.find(envelope.id)?.envelope.id;
    if (heldId) return { messageId: heldId, status: 'queued' };
    const ack = { messageId: envelope.id, status: 'delivered' } as const;
    this.#record({ type: 'message', envelope });
    this.#transition(envelope.id, 'delivered');
    this.#record({ type: 'delivery_ack', ack });
    return ack;
  }

  claim(messageId: string, claimant: A2AParticipant): A2AClaimAck {
    const refusal = refuseClaim(this.find(messageId));
    const ack: A2AClaimAck = refusal
      ? { messageId, ...refusal }
      : { messageId, status: 'claimed', claimedBy: claimant, claimedAt: Date.now() };
    if (!refusal) this.#transition(messageId, 'claimed');
    this.#record({ type: 'claim_ack', ack });
    if (!refusal) this.#transition(messageId, 'running');
    return ack;
  }

  /** Returns the completion that is kept: a message's first. */
  complete(given: A2ACompletion): A2ACompletion {
    const completion = A2ACompletionSchema.parse(given);
    const state = this.find(completion.messageId);
    if (state?.completion) return state.completion;
    if (state) this.#transition(completion.messageId, completion.status);
    this.#record({ type: 'completion', completion });
    return completion;
  }

  /**
   * For a new process: fails what a claimant had begun, as its run is gone and may have had effects.
   * That includes a message whose final status reached the journal but whose answer did not.
   */
  failInterrupted(reason: string): void {
    const untouched: A2AMessageStatus[] = ['pending', 'delivered', 'cancelled'];
    for (const { envelope, status, completion } of this.#states.values()) {
      if (completion || untouched.includes(status)) continue;
      this.complete(completionOf(envelope, 'failed', reason));
    }
  }

  find(messageId: string): Readonly<A2AState> | undefined {
    return this.#states.get(messageId);
  }

  /** Whether a message with this key was accepted before. */
  isKnownKey(idempotencyKey: string): boolean {
    return this.#messageIdsByKey.has(idempotencyKey);
  }

  /** Includes claimed messages. */
  listPending(target?: A2AParticipant): A2AMessageEnvelope[] {
    return [...this.#states.values()]
      .filter(isUnfinished)
      .map(({ envelope }) => envelope)
      .filter(({ to }) => !target || isSameParticipant(to, target));
  }

  listCompletions(): A2ACompletion[] {
    return [...this.#states.values()].flatMap(({ completion }) => completion ?? []);
  }

  listEvents(query?: A2AEventQuery): A2AEvent[] {
    if (!query) return [...this.#events];
    const { messageIds = [], appId } = query;
    const states = [...this.#states.values()];
    const isOfApp = ({ envelope: { from, to } }: A2AState) =>
      appId === undefined || [from.appId, to.appId].includes(appId);
    const found = [
      ...states.filter(isUnfinished),
      ...states.filter(isOfApp).slice(-MAX_A2A_HISTORY),
    ];
    const wantedIds = new Set([...messageIds, ...found.map(({ envelope }) => envelope.id)]);
    return this.#events.filter((event) => wantedIds.has(messageIdOf(event)));
  }

  #transition(messageId: string, status: A2AMessageStatus): void {
    this.#record({ type: 'status', messageId, status, at: Date.now() });
  }

  #record(event: A2AEvent): void {
    this.#journal.append(event);
    this.#apply(event);
    this.emit('event', event);
  }

  #apply(event: A2AEvent): void {
    this.#events.push(event);
    applyA2AEvent(this.#states, event);
    if (event.type !== 'message') return;
    this.#messageIdsByKey.set(event.envelope.idempotencyKey, event.envelope.id);
  }
}

function refuseClaim(state: A2AState | undefined): Omit<A2AClaimAck, 'messageId'> | undefined {
  if (!state) return { status: 'not_found' };
  if (state.claimedBy) return { status: 'already_claimed', claimedBy: state.claimedBy };
  return isUnfinished(state) ? undefined : { status: 'not_claimable' };
}
