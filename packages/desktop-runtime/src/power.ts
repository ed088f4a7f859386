import type { PowerEvents, Remove } from './interface.ts';
import { Listeners } from './listeners.ts';

const STEP_MS = 5000;

/** Detects system sleep: the clock advances while no timer fires. */
export class PowerWatch extends Listeners<PowerEvents> {
  #timer: NodeJS.Timeout | undefined;

  override on<E extends keyof PowerEvents>(
    event: E,
    listener: (detail: PowerEvents[E]) => void,
  ): Remove {
    this.#watch();
    return super.on(event, listener);
  }

  #watch(): void {
    let last = Date.now();
    this.#timer ??= setInterval(() => {
      const isAwoken = Date.now() - last > STEP_MS + 15_000;
      last = Date.now();
      if (isAwoken) this.emit('resume', undefined);
    }, STEP_MS).unref();
  }
}
