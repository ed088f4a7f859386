import type { Caller } from '../ipc/registry.ts';
import { ReceiveBuffer } from './receive-buffer.ts';

/** Pushes each event to the page as "<prefix>:<name>", and keeps the latest for pages that poll. */
export class EventQueue {
  readonly #recent = new ReceiveBuffer<Record<string, unknown>>();
  readonly #prefix: string;
  readonly #frame: Caller;

  constructor(prefix: string, frame: Caller) {
    this.#prefix = prefix;
    this.#frame = frame;
  }

  emit(name: string, data: object, bytes = 256): void {
    const event = `${this.#prefix}:${name}`;
    this.#frame.send('kivo:event', { event, data });
    this.#recent.appendDroppingOldest({ event, data }, bytes);
  }

  drain(): Record<string, unknown>[] {
    return this.#recent.drain();
  }
}
