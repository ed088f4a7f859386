// The main process's end of a frame's connection, over a socket or the debugger's pipe.
import { messageOf } from '@kivostrell/node-kit/message-of';
import type { StrayKey } from '../compositor/commands.ts';
import type {
  ContextMenuRequest,
  Frame,
  KeyInput,
  MessageReceiver,
  Page,
  Remove,
} from '../interface.ts';

export type FrameNotice =
  | { kind: 'focus'; detail: boolean }
  | { kind: 'key'; detail: KeyInput }
  | { kind: 'pointer-down'; detail: undefined }
  | { kind: 'act'; detail: undefined }
  | { kind: 'text'; detail: boolean }
  | { kind: 'accelerator'; detail: number }
  | { kind: 'reload'; detail: undefined }
  | { kind: 'print'; detail: undefined }
  | { kind: 'returned-keys'; detail: StrayKey[] }
  | { kind: 'context-menu'; detail: ContextMenuRequest }
  | { kind: 'program-link'; detail: string }
  | { kind: 'title'; detail: string }
  | { kind: 'language'; detail: string }
  | { kind: 'bridge-failed'; detail: { message: string; stack?: string } };

/** What a frame needs from its page. */
export interface FrameOwner extends Page {
  addFrame(frame: PageFrame): void;
  removeFrame(frame: PageFrame): void;
  handleFrameNotice(frame: PageFrame, notice: FrameNotice): void;
}

let lastFrameId = 0;

/**
 * Bytes arrive as base64 or in the JSON form of a `Buffer`. A reviver is slow, so it is used only
 * when needed.
 */
function parseMessage(text: string) {
  if (!text.includes('{"type":"Buffer",')) return JSON.parse(text);
  return JSON.parse(text, (_key, value) => {
    if (value?.type !== 'Buffer') return value;
    if (typeof value.base64 === 'string') return Buffer.from(value.base64, 'base64');
    return Array.isArray(value.data) ? Buffer.from(value.data) : value;
  });
}

/** Like `JSON.stringify`, but bytes become base64: as a list of numbers, megabytes take minutes. */
function stringify(message: unknown): string {
  const prototype: { toJSON(): unknown } = Buffer.prototype;
  const usual = prototype.toJSON;
  prototype.toJSON = function (this: Buffer) {
    return { type: 'Buffer', base64: this.toString('base64') };
  };
  try {
    return JSON.stringify(message);
  } finally {
    prototype.toJSON = usual;
  }
}

export class PageFrame implements Frame {
  readonly id = String(++lastFrameId);
  readonly page: FrameOwner;
  readonly url: string;
  readonly isTop: boolean;
  /** Has a bridge script that listens for messages. */
  readonly isBridged: boolean;
  isConfined = false;
  #write: (text: string) => void;
  #receiver: MessageReceiver;
  #goneListeners = new Set<() => void>();
  #isGone = false;

  constructor(
    page: FrameOwner,
    hello: { url: string; isTop: boolean; isBridged: boolean },
    write: (text: string) => void,
    receiver: MessageReceiver,
  ) {
    this.page = page;
    this.url = hello.url;
    this.isTop = hello.isTop;
    this.isBridged = hello.isBridged;
    this.#write = write;
    this.#receiver = receiver;
    page.addFrame(this);
  }

  isAlive(): boolean {
    return !this.#isGone;
  }

  send(channel: string, payload: unknown): boolean {
    if (this.#isGone || !this.isBridged) return false;
    this.#write(stringify([0, channel, payload]));
    return true;
  }

  /** Sends a message from the runtime itself, rather than on a channel. */
  notify(detail: unknown): void {
    if (!this.#isGone) this.#write(JSON.stringify([-1, detail]));
  }

  onGone(listener: () => void): Remove {
    const entry = () => listener();
    this.#goneListeners.add(entry);
    const remove = () => this.#goneListeners.delete(entry);
    if (this.#isGone) queueMicrotask(() => remove() && entry());
    return () => void remove();
  }

  /** Handles one message: [id, channel, arguments, indexes of undefined arguments]. */
  receive(text: string): void {
    const [id, channel, args, holes] = parseMessage(text);
    for (const index of holes ?? []) args[index] = undefined;
    if (id === -1 && channel === 'gone') this.end();
    else if (id === -1) this.page.handleFrameNotice(this, { kind: channel, detail: args[0] });
    else if (!this.isBridged) return;
    else if (id === 0) this.#receiver.send(this, channel, args);
    else this.#answer(id, channel, args);
  }

  end(): void {
    if (this.#isGone) return;
    this.#isGone = true;
    this.page.removeFrame(this);
    for (const listener of [...this.#goneListeners]) listener();
  }

  async #answer(id: number, channel: string, args: unknown[]): Promise<void> {
    let reply: string;
    try {
      // Serialised inside the `try`: a result that JSON cannot encode is an error too.
      reply = stringify([id, 1, await this.#receiver.call(this, channel, args)]);
    } catch (error) {
      reply = JSON.stringify([id, 0, messageOf(error)]);
    }
    if (!this.#isGone) this.#write(reply);
  }
}
