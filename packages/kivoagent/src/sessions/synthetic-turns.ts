// Tool calls that happened elsewhere and join a session, after its run when one is speaking.
import { randomUUID } from 'node:crypto';
import type { SyntheticToolTurn, SyntheticToolTurnReply } from '../interface.ts';
import { resultMessage } from '../run/open-calls.ts';
import type { Message } from './session-log.ts';
import type { SessionStore } from './session-store.ts';

const mostWaiting = 20;

export class SyntheticTurns {
  readonly #sessions: SessionStore;
  readonly #waiting = new Map<string, Message[][]>();

  constructor(sessions: SessionStore) {
    this.#sessions = sessions;
  }

  async add(
    appId: string,
    sessionId: string,
    { toolName, input, result }: SyntheticToolTurn,
    isSpeaking: boolean,
  ): Promise<SyntheticToolTurnReply> {
    const toolCallId = `synthetic-${randomUUID()}`;
    const messageUids: [string, string] = [randomUUID(), randomUUID()];
    const reply = { toolUseId: toolCallId, messageUids };
    if (!this.#sessions.has(appId, sessionId)) {
      return { ...reply, status: 'rejected', reason: 'session_not_found' };
    }
    const call = { toolCallId, toolName, input };
    const turn: Message[] = [
      { role: 'assistant', content: [{ type: 'tool-call', ...call }] },
      resultMessage([{ call, content: result }]),
    ];
    if (!isSpeaking) {
      await this.#sessions.append(appId, sessionId, turn);
      return { ...reply, status: 'applied' };
    }
    const key = JSON.stringify([appId, sessionId]);
    const waiting = this.#waiting.get(key) ?? [];
    if (waiting.length >= mostWaiting) {
      return { ...reply, status: 'rejected', reason: 'injection_queue_full' };
    }
    this.#waiting.set(key, [...waiting, turn]);
    return { ...reply, status: 'queued' };
  }

  /** The session's run is over. */
  async release(appId: string, sessionId: string): Promise<void> {
    const key = JSON.stringify([appId, sessionId]);
    const turns = this.#waiting.get(key) ?? [];
    this.#waiting.delete(key);
    if (turns.length > 0) await this.#sessions.append(appId, sessionId, turns.flat());
  }
}
