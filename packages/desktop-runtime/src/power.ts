import type { Listens, PowerEvents, Remove } from './interface.ts';
import { Listeners } from './listeners.ts';

const STEP_MS = 5000;

/** Notices sleep by the clock: it moves on while no timer runs. */
export class PowerWatch implements Listens<PowerEvents> {
  #listeners = new Listeners<PowerEvents>();
  #timer: NodeJS.Timeout | undefined;

  on<E extends keyof PowerEvents>(event: E, listener: (detail: PowerEvents[E]) => void): Remove {
    this.#watch();
    return this.#listeners.on(event, listener);
  }

  once<E extends keyof PowerEvents>(event: E, listener: (detail: PowerEvents[E]) => void): Remove {
    this.#watch();
    return this.#listeners.once(event, listener);
  }

  #watch(): void {
    let last = Date.now();
    this.#timer ??= setInterval(() => {
      const isAwoken = Date.now() - last > STEP_MS + 15_000;
      last = Date.now();
      if (isAwoken) this.#listeners.emit('resume', undefined);
    }, STEP_MS).unref();
  }
}
