// The main process's end of the agent channel: answers requests, and paces each session's events.
import { messageOf } from '@kivostrell/node-kit/message-of';
import type { AgentEvent } from '../transcript.ts';
import { AGENT_CHANNEL, decode, encode, type TransportFrame } from './frames.ts';

/** The frame that a message came from. */
export interface Peer {
  frameId: string;
  send(channel: string, frame: TransportFrame): unknown;
  /** Calls the listener once when the frame goes away. Returns a function that unsubscribes. */
  onGone(listener: () => void): () => void;
}

interface IpcHostOptions<P extends Peer> {
  handleRequest(peer: P, method: string, params: unknown): unknown;
  maySubscribe(peer: P, sessionId: string): boolean;
  /** How many events a subscriber may be sent beyond its last acknowledgement. */
  windowSize: number;
  /** A subscriber whose window stays full this long is dropped, until it acknowledges again. */
  stallTimeoutMs: number;
}

interface Subscriber {
  peer: Peer;
  sentSeq: number;
  ackedSeq: number;
  stallTimer?: ReturnType<typeof setTimeout> | undefined;
  drop(): void;
}

interface Stream {
  /** The newest events, encoded. A subscriber that needs older ones sees a gap in the numbers. */
  backlog: string[];
  lastSeq: number;
  subscribers: Map<string, Subscriber>;
}

const backlogSize = 1_000;

export class DesktopIpcHost<P extends Peer> {
  readonly #options: IpcHostOptions<P>;
  readonly #streams = new Map<string, Stream>();

  constructor(options: IpcHostOptions<P>) {
    this.#options = options;
  }

  /** Takes any message of the channel; it may come from an untrusted page. */
  receive(peer: P, message: unknown): void {
    const { kind, id, method, params, sessionId, seq } = Object(message) as Record<string, unknown>;
    if (kind === 'rpc.req' && typeof id === 'string') void this.#answer(peer, id, method, params);
    if (kind === 'ack' && typeof sessionId === 'string' && Number.isSafeInteger(seq)) {
      this.#acknowledge(peer, sessionId, seq as number);
    }
  }

  /** Sends an event to all subscribers of its session. Its `seq` follows that of the last one. */
  publish(event: AgentEvent): void {
    const stream = this.#streamOf(event.sessionId);
    stream.lastSeq = event.seq;
    if (stream.backlog.push(encode(event)) > backlogSize) stream.backlog.shift();
    for (const subscriber of stream.subscribers.values()) this.#flush(stream, subscriber);
  }

  /** Drops a session's events and subscribers. */
  forget(sessionId: string): void {
    for (const { drop } of this.#streams.get(sessionId)?.subscribers.values() ?? []) drop();
    this.#streams.delete(sessionId);
  }

  async #answer(peer: P, id: string, method: unknown, params: unknown): Promise<void> {
    const respond = (ok: boolean, value: unknown) =>
      peer.send(AGENT_CHANNEL, { kind: 'rpc.res', id, ok, payload: encode(value) });
    try {
      if (typeof method !== 'string' || typeof params !== 'string') {
        throw new Error('MALFORMED_FRAME: method and params must be text');
      }
      respond(true, await this.#options.handleRequest(peer, method, decode(params)));
    } catch (error) {
      respond(false, { message: messageOf(error) });
    }
  }

  /** A frame's first acknowledgement subscribes it. */
  #acknowledge(peer: P, sessionId: string, seq: number): void {
    if (!this.#options.maySubscribe(peer, sessionId)) return;
    const stream = this.#streamOf(sessionId);
    const subscriber = stream.subscribers.get(peer.frameId) ?? addSubscriber(stream, peer);
    const lostSeq = stream.lastSeq - stream.backlog.length;
    subscriber.ackedSeq = Math.max(subscriber.ackedSeq, lostSeq, Math.min(seq, stream.lastSeq));
    clearTimeout(subscriber.stallTimer);
    subscriber.stallTimer = undefined;
    this.#flush(stream, subscriber);
  }

  #flush({ backlog, lastSeq }: Stream, subscriber: Subscriber): void {
    const { windowSize, stallTimeoutMs } = this.#options;
    const lostSeq = lastSeq - backlog.length;
    const from = Math.max(subscriber.sentSeq, subscriber.ackedSeq);
    subscriber.sentSeq = Math.min(lastSeq, subscriber.ackedSeq + windowSize);
    for (const payload of backlog.slice(from - lostSeq, subscriber.sentSeq - lostSeq)) {
      subscriber.peer.send(AGENT_CHANNEL, { kind: 'event', payload });
    }
    if (subscriber.sentSeq < lastSeq) {
      subscriber.stallTimer ??= setTimeout(subscriber.drop, stallTimeoutMs);
    }
  }

  #streamOf(sessionId: string): Stream {
    const stream = this.#streams.get(sessionId) ?? {
      backlog: [],
      lastSeq: 0,
      subscribers: new Map(),
    };
    this.#streams.set(sessionId, stream);
    return stream;
  }
}

function addSubscriber({ subscribers }: Stream, peer: Peer): Subscriber {
  const drop = () => {
    stopWatching();
    clearTimeout(subscriber.stallTimer);
    subscribers.delete(peer.frameId);
  };
  const subscriber: Subscriber = { peer, sentSeq: 0, ackedSeq: 0, drop };
  const stopWatching = peer.onGone(drop);
  subscribers.set(peer.frameId, subscriber);
  return subscriber;
}
