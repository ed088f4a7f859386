import {
  formatRunEvent,
  isEndEvent,
  type RunEventName,
  type RunEventPayloads,
} from '../../contracts/authoring/run-events.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { createRunEventRecord, type RunEventRecord } from './event-record.ts';
import type { AuthoringRunStore } from './run-store.ts';

export const RUN_EVENT_BUFFER_LIMIT = 10_000;

const sseHeaders = {
  'Content-Type': 'text/event-stream',
  'Cache-Control': 'no-cache',
  Connection: 'keep-alive',
};

interface StreamOptions {
  runId: string;
  appId: string;
  store: Pick<AuthoringRunStore, 'appendEvent' | 'readEvents'>;
  /** The stored history, for a run that has left memory. */
  records?: RunEventRecord[];
  onClose(): void;
}

type Subscriber = ReadableStreamDefaultController<Uint8Array>;

/** Numbers the events of one run, stores them, and delivers them to any number of readers. */
export class RunEventStream {
  readonly runId: string;
  readonly appId: string;
  readonly #store: StreamOptions['store'];
  readonly #onClose: () => void;
  readonly #subscribers = new Set<Subscriber>();
  readonly #buffer: RunEventRecord[];
  #lastSeq: number;
  #isClosed = false;
  readonly #closing = Promise.withResolvers<void>();

  constructor({ runId, appId, store, records = [], onClose }: StreamOptions) {
    this.runId = runId;
    this.appId = appId;
    this.#store = store;
    this.#onClose = onClose;
    this.#buffer = records;
    this.#lastSeq = records.reduce((last, { seq }) => Math.max(last, seq), 0);
  }

  get lastSeq(): number {
    return this.#lastSeq;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  get closed(): Promise<void> {
    return this.#closing.promise;
  }

  /** Never throws. An end event closes the stream, and only the first one counts. */
  append<Name extends RunEventName>(event: Name, data: RunEventPayloads[Name]): void {
    const isEnd = isEndEvent({ event, data });
    if (isEnd && this.#isClosed) return;
    const record = createRunEventRecord(this, ++this.#lastSeq, event, data);
    this.#buffer.push(record);
    // A rebuilt history stays complete: it is in memory only for a few minutes.
    if (this.#buffer.length === RUN_EVENT_BUFFER_LIMIT + 1) this.#buffer.shift();
    try {
      this.#store.appendEvent(this.runId, record);
    } catch (error) {
      console.warn(`[desktop-sdk-iframe] event of ${this.runId} not stored: ${messageOf(error)}`);
    }
    const frame = encode(record);
    for (const subscriber of this.#subscribers) subscriber.enqueue(frame);
    if (isEnd) this.close();
  }

  /** Server-sent events: everything after `afterSeq`, then live events until the stream closes. */
  subscribe(afterSeq = 0): Response {
    let subscriber: Subscriber;
    const body = new ReadableStream<Uint8Array>({
      start: (controller) => {
        subscriber = controller;
        for (const record of this.#readAfter(afterSeq)) subscriber.enqueue(encode(record));
        if (this.#isClosed) subscriber.close();
        else this.#subscribers.add(subscriber);
      },
      cancel: () => void this.#subscribers.delete(subscriber),
    });
    return new Response(body, { headers: sseHeaders });
  }

  /** A long run's first events are only in the store. */
  #readAfter(afterSeq: number): RunEventRecord[] {
    const first = this.#buffer[0]?.seq ?? 1;
    const stored = afterSeq + 1 < first ? this.#store.readEvents(this.runId, afterSeq) : [];
    return [
      ...stored.filter(({ seq }) => seq < first),
      ...this.#buffer.filter(({ seq }) => seq > afterSeq),
    ];
  }

  close(): void {
    this.#isClosed = true;
    this.#closing.resolve();
    for (const subscriber of this.#subscribers) subscriber.close();
    this.#subscribers.clear();
    this.#onClose();
  }
}

/** The last sequence number that the reader has seen. */
export function parseAfterSeq({ url, headers }: Request): number {
  const seq = Number(new URL(url).searchParams.get('after') ?? headers.get('last-event-id'));
  return Number.isFinite(seq) && seq > 0 ? seq : 0;
}

const encode = (record: RunEventRecord) => Buffer.from(formatRunEvent(record));
