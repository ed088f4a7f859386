// Adds externally made tool calls to a session. They are queued while a run is in progress.
import { randomUUID } from 'node:crypto';
import type { SyntheticToolTurn, SyntheticToolTurnReply } from '../interface.ts';
import { resultMessage } from '../run/open-calls.ts';
import type { Message } from './session-log.ts';
import type { SessionStore } from './session-store.ts';

const maxQueued = 20;

export class SyntheticTurns {
  readonly #sessions: SessionStore;
  readonly #waiting = new Map<string, Message[][]>();

  constructor(sessions: SessionStore) {
    this.#sessions = sessions;
  }

  async add(
    appId: string,
    sessionId: string,
    { userMessage, toolName, input, result }: SyntheticToolTurn,
    isRunning: boolean,
  ): Promise<SyntheticToolTurnReply> {
    const toolCallId = `synthetic-${randomUUID()}`;
    const messageUids: [string, string] = [randomUUID(), randomUUID()];
    const reply = { toolUseId: toolCallId, messageUids };
    if (!this.#sessions.has(appId, sessionId)) {
      return { ...reply, status: 'rejected', reason: 'session_not_found' };
    }
    this.#sessions.hold(appId, sessionId, 'outside');
    const call = { toolCallId, toolName, input };
    const turn: Message[] = [
      { role: 'assistant', content: [{ type: 'tool-call', ...call }] },
      resultMessage([{ call, content: result }]),
    ];
    if (userMessage) {
      turn.unshift({
        role: 'user',
        content: [{ type: 'text', text: userMessage }],
        providerOptions: { kivoagent: { isFromOthers: true } },
      });
      if (result) turn.push({ role: 'assistant', content: [{ type: 'text', text: result }] });
    }
    if (!isRunning) {
      await this.#sessions.append(appId, sessionId, turn);
      return { ...reply, status: 'applied' };
    }
    const key = JSON.stringify([appId, sessionId]);
    const waiting = this.#waiting.get(key) ?? [];
    if (waiting.length >= maxQueued) {
      return { ...reply, status: 'rejected', reason: 'injection_queue_full' };
    }
    this.#waiting.set(key, [...waiting, turn]);
    return { ...reply, status: 'queued' };
  }

  /** Appends the queued turns once the session's run has ended. */
  async release(appId: string, sessionId: string): Promise<void> {
    const key = JSON.stringify([appId, sessionId]);
    // More can be queued while these are being written.
    for (let turns = this.#waiting.get(key); turns; turns = this.#waiting.get(key)) {
      this.#waiting.delete(key);
      await this.#sessions.append(appId, sessionId, turns.flat());
    }
  }
}
