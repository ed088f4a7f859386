// The main process's entry to the bus: it completes envelopes, checks their targets and lets callers
// wait for an answer.
import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import {
  type A2ACompletion,
  type A2ADeliveryAck,
  type A2ADraft,
  type A2AEvent,
  type A2AParticipant,
  type A2ARegisteredParticipant,
  channelBetween,
  completionOf,
  makeA2AId,
} from '../../contracts/a2a/records.ts';
import { getUserDataDir } from '../core/paths.ts';
import { pushToShell } from '../ipc/push.ts';
import { A2ABus } from './a2a-bus.ts';
import { A2AJournal } from './a2a-journal.ts';
import { A2ARegistry } from './a2a-registry.ts';

export class A2AService {
  readonly bus: A2ABus;
  readonly registry = new A2ARegistry();
  readonly #activity = new EventEmitter<{ progress: [correlationId: string] }>().setMaxListeners(0);

  constructor(journalPath: string) {
    this.bus = new A2ABus(new A2AJournal(journalPath));
    this.bus.failInterrupted('KivoStrell was closed before this task finished. Send it again.');
  }

  /** Also fails the open requests that nobody is left to answer. */
  syncParticipants(apps: readonly A2ARegisteredParticipant[]): void {
    this.registry.replaceApps(apps);
    for (const envelope of this.bus.listPending()) {
      if (!this.#refuse(envelope.to)) continue;
      const reason = `${envelope.to.displayName} was removed, or no longer has an agent.`;
      this.bus.complete(completionOf(envelope, 'failed', reason));
    }
  }

  /** For an app that is being deleted: fails what it has asked for and what it was asked. */
  endTasksOf(appId: string): void {
    for (const envelope of this.bus.listPending()) {
      if (![envelope.from, envelope.to].some((one) => one.appId === appId)) continue;
      this.bus.complete(completionOf(envelope, 'failed', 'The app was deleted.'));
    }
  }

  /** For a request that the user has stopped: its target stops too, or doesn't begin. */
  withdraw(messageId: string): void {
    const envelope = this.bus.find(messageId)?.envelope;
    if (envelope) this.bus.complete(completionOf(envelope, 'failed', 'The request was stopped.'));
  }

  send(draft: A2ADraft): A2ADeliveryAck {
    const id = draft.id ?? makeA2AId('msg');
    const refusal = this.#refuse(draft.to);
    if (refusal) return { messageId: id, status: 'rejected', ...refusal };
    return this.bus.send({
      ...draft,
      id,
      correlationId: draft.correlationId ?? makeA2AId('corr'),
      channelId: draft.channelId ?? channelBetween(draft.from, draft.to),
      priority: draft.priority ?? 'p1',
      createdAt: draft.createdAt ?? Date.now(),
      idempotencyKey: draft.idempotencyKey ?? `a2a_idem_${id}`,
    });
  }

  /** Has no time limit of its own: it rejects with "aborted" when the signal fires. */
  async waitForCompletion(
    correlationId: string,
    signal: AbortSignal,
    onActivity?: () => void,
  ): Promise<A2ACompletion> {
    const { promise, resolve, reject } = Promise.withResolvers<A2ACompletion>();
    const onAbort = () => reject(new Error('aborted'));
    const onEvent = (event: A2AEvent) => {
      if (event.type === 'completion' && event.completion.correlationId === correlationId) {
        resolve(event.completion);
      }
    };
    const onProgress = (id: string) => {
      try {
        if (id === correlationId) onActivity?.();
      } catch (error) {
        console.warn('[a2a] an activity hook failed:', error);
      }
    };
    if (signal.aborted) onAbort();
    signal.addEventListener('abort', onAbort);
    this.bus.on('event', onEvent);
    this.#activity.on('progress', onProgress);
    try {
      return await promise;
    } finally {
      signal.removeEventListener('abort', onAbort);
      this.bus.off('event', onEvent);
      this.#activity.off('progress', onProgress);
    }
  }

  reportActivity(correlationId: string): void {
    this.#activity.emit('progress', correlationId);
  }

  #refuse(target: A2AParticipant): Pick<A2ADeliveryAck, 'reason' | 'candidates'> | undefined {
    if (target.kind === 'main') return undefined;
    if (!target.appId) return { reason: 'missing_target' };
    const entry = this.registry.find(target);
    if (!entry) return { reason: 'unsupported_target' };
    if (entry.runtimeOwner === 'platform') return undefined;
    return { reason: 'no_platform_owner', candidates: [entry.participant] };
  }
}

let service: A2AService | undefined;

export function getA2AService(): A2AService {
  if (!service) {
    service = new A2AService(join(getUserDataDir(), 'a2a', 'journal.jsonl'));
    service.bus.on('event', (event) => pushToShell('a2a:event', event));
  }
  return service;
}
