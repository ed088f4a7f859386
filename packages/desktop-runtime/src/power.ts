import os from 'node:os';
import type { PowerEvents, Remove } from './interface.ts';
import { Listeners } from './listeners.ts';

const STEP_MS = 5000;

/** Detects system sleep: time passes while no timer fires. */
export class PowerWatch extends Listeners<PowerEvents> {
  #timer: NodeJS.Timeout | undefined;
  #lastStep = 0;

  override on<E extends keyof PowerEvents>(
    event: E,
    listener: (detail: PowerEvents[E]) => void,
  ): Remove {
    this.#watch();
    return super.on(event, listener);
  }

  check(): void {
    const now = uptimeMs();
    const isAwoken = this.#timer && now - this.#lastStep > STEP_MS + 15_000;
    this.#lastStep = now;
    if (isAwoken) this.emit('resume', undefined);
  }

  #watch(): void {
    if (this.#timer) return;
    this.#lastStep = uptimeMs();
    this.#timer = setInterval(() => this.check(), STEP_MS).unref();
  }
}

/** It counts sleep, but no correction of the clock, which would interrupt what the bots are answering. */
const uptimeMs = () => os.uptime() * 1000;
