import type { KivoAgentEvent } from '@kivostrell/kivoagent';
import type { EngineEventRoute, RoutedAgentEvent } from '../../../contracts/ipc/engine.ts';

/**
 * Text deltas are batched for this long: they are tiny, and each push costs work in every frame.
 */
const batchDelayMs = 33;

type TextEvent = Extract<KivoAgentEvent, { type: 'delta' | 'thinking' }>;

/**
 * Forwards a run's events in order, tagged with their routing fields. The first text delta is sent
 * at once; those that follow closely are coalesced.
 */
export class EventForwarder {
  /** The number of events sent. */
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

  /** Sends any buffered text. */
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
    }, batchDelayMs);
  }

  #sendNow(event: KivoAgentEvent): void {
    this.count += 1;
    this.#send({ ...event, ...this.#route, seq: this.count } as RoutedAgentEvent);
  }
}
