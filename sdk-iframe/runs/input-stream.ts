import { type UserInput, userInput } from '@kivostrell/coding-agent/messages';

interface InputMeta {
  /** Set for what the user typed during the run, and absent for the run's own prompts. */
  source?: 'user_live';
  clientInputId?: string | null;
  /** The user's own words, before the run rewrote them. */
  prompt?: string;
}

type QueuedInputMeta = InputMeta & { enqueuedAt: number };

interface InputRecord {
  value: UserInput & { parent_tool_use_id: null; timestamp: string };
  meta: QueuedInputMeta;
}

type Read = IteratorResult<InputRecord['value'], undefined>;

const end: Read = { done: true, value: undefined };

/** The user messages of one run: the agent reads them while the run and the user add more. */
export class SdkInputStream {
  /** Set by the run while the agent waits for the user; cleared by every live input. */
  awaitingInteractiveAsk = false;
  awaitingUserInput = false;
  /** Rewrites the next live input, once. */
  transformLiveInput: ((text: string) => string) | undefined;
  /** Called when the agent takes an input that has a client id. */
  onConsume: ((meta: QueuedInputMeta) => void) | undefined;

  readonly #queue: InputRecord[] = [];
  readonly #waitingReads: ((read: Read) => void)[] = [];
  #reader: object | undefined;
  #lastUserInputAt = 0;
  #closedReason: string | null = null;
  #droppedInputs: QueuedInputMeta[] = [];
  readonly #takenUserInputs: string[] = [];

  /** Null while the stream is open. */
  get closedReason(): string | null {
    return this.#closedReason;
  }

  get lastUserInputAt(): number {
    return this.#lastUserInputAt;
  }

  /** The user's inputs that were still queued when the stream closed. */
  get droppedInputs(): readonly QueuedInputMeta[] {
    return this.#droppedInputs;
  }

  /** What the user has told the agent during the run. */
  get takenUserInputs(): readonly string[] {
    return this.#takenUserInputs;
  }

  /**
   * Starts a query. Its prompt comes before anything that the user typed in the meantime, which
   * refers to it.
   */
  startWith(prompt: string): void {
    const waiting = this.#queue.splice(0);
    this.push(prompt);
    this.#queue.push(...waiting);
  }

  /** False once the stream is closed. */
  push(text: string, meta: InputMeta = {}): boolean {
    if (this.#closedReason !== null) return false;
    const now = new Date();
    if (meta.source === 'user_live') this.#lastUserInputAt = now.getTime();
    const record: InputRecord = {
      value: { ...userInput(text), parent_tool_use_id: null, timestamp: now.toISOString() },
      meta: { ...meta, enqueuedAt: now.getTime() },
    };
    const read = this.#waitingReads.shift();
    if (read) read(this.#take(record));
    else this.#queue.push(record);
    return true;
  }

  pushLiveInput(prompt: string, clientInputId: string | null): boolean {
    const text = this.transformLiveInput?.(prompt) ?? prompt;
    this.transformLiveInput = undefined;
    this.awaitingInteractiveAsk = false;
    this.awaitingUserInput = false;
    return this.push(text, { clientInputId, source: 'user_live', prompt });
  }

  /** The prompt of one agent query. It ends the previous reader. */
  openReader(): AsyncIterableIterator<InputRecord['value']> {
    this.detachReader();
    const reader: AsyncIterableIterator<InputRecord['value']> = {
      [Symbol.asyncIterator]: () => reader,
      next: async () => (this.#reader === reader ? this.#read() : end),
      return: async () => {
        if (this.#reader === reader) this.detachReader();
        return end;
      },
    };
    this.#reader = reader;
    return reader;
  }

  /** Call when a query has ended, or its pending read would swallow the next input. */
  detachReader(): void {
    this.#reader = undefined;
    this.#endWaitingReads();
  }

  /** Refuses further input. A reader still gets what is queued. */
  close(reason = 'closed'): void {
    if (this.#closedReason !== null) return;
    this.#closedReason = reason;
    const queued = this.#queue.map(({ meta }) => meta);
    for (const { clientInputId: id } of queued) {
      if (id)
        console.warn(`[chat] live input dropped on close clientInputId=${id} reason=${reason}`);
    }
    this.#droppedInputs = queued.filter(({ source }) => source === 'user_live');
    this.#endWaitingReads();
  }

  hasRecentUserInput(windowMs: number): boolean {
    return this.#lastUserInputAt > 0 && Date.now() - this.#lastUserInputAt < windowMs;
  }

  hasQueuedUserInputWithin(windowMs: number): boolean {
    return this.#queue.some(
      ({ meta }) => meta.source === 'user_live' && Date.now() - meta.enqueuedAt < windowMs,
    );
  }

  #read(): Read | Promise<Read> {
    const record = this.#queue.shift();
    if (record) return this.#take(record);
    if (this.#closedReason !== null) return end;
    return new Promise((resolve) => this.#waitingReads.push(resolve));
  }

  #take({ value, meta }: InputRecord): Read {
    if (meta.prompt) this.#takenUserInputs.push(meta.prompt);
    if (meta.clientInputId) this.onConsume?.(meta);
    return { done: false, value };
  }

  #endWaitingReads(): void {
    for (const read of this.#waitingReads.splice(0)) read(end);
  }
}
