import type { KivoAgentEvent } from '@kivostrell/kivoagent';
import type { EngineEventRoute, RoutedAgentEvent } from '../../../contracts/ipc/engine.ts';

/** Text comes in pieces of a few letters; each push costs every frame of the shell some work. */
const gatherMs = 33;

type TextEvent = Extract<KivoAgentEvent, { type: 'delta' | 'thinking' }>;

/**
 * Sends a run's events on, in their order, with the tags that say where they belong. The first
 * piece of text goes out at once; pieces that follow it closely are joined.
 */
export class EventForwarder {
  /** How many events have gone out. */
  count = 0;
  #text: TextEvent | undefined;
  #timer: NodeJS.Timeout | undefined;
  readonly #route: EngineEventRoute;
  readonly #send: (event: RoutedAgentEvent) => void;

  constructor(route: EngineEventRoute, send: (event: RoutedAgentEvent) => void) {
    this.#route = route;
    this.#send = send;
  }

  forward(event: KivoAgentEvent): void {
    if (event.type === 'delta' || event.type === 'thinking') this.#gather(event);
    else {
      this.flush();
      this.#sendNow(event);
    }
  }

  /** Sends text that still waits for more. */
  flush(): void {
    const text = this.#text;
    this.#text = undefined;
    if (text) this.#sendNow(text);
  }

  #gather(event: TextEvent): void {
    if (this.#text?.type === event.type) {
      this.#text = { type: event.type, text: this.#text.text + event.text };
      return;
    }
    this.flush();
    if (this.#timer) this.#text = event;
    else {
      this.#sendNow(event);
      this.#waitForMore();
    }
  }

  #waitForMore(): void {
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (!this.#text) return;
      this.flush();
      this.#waitForMore();
    }, gatherMs);
  }

  #sendNow(event: KivoAgentEvent): void {
    this.count += 1;
    this.#send({ ...event, ...this.#route, seq: this.count } as RoutedAgentEvent);
  }
}
