// Runs the rows of the load table and keeps the disposers that they return.
import { isQuitting } from './quitting.ts';
import type { Disposer } from './shutdown.ts';

export interface Step<Slot extends string = string> {
  name: string;
  /** May return a disposer. */
  // biome-ignore lint/suspicious/noConfusingVoidType: most steps return nothing
  start: () => Disposer | void | Promise<Disposer | void>;
  /** The next step doesn't wait for this one. */
  inBackground?: boolean;
  /** The disposer's slot in the shutdown order. Without one it runs just before the process exits. */
  stop?: Slot;
}

export class Lifecycle {
  readonly #started: { step: Step; dispose: Disposer }[] = [];

  /** Runs the steps in order, awaiting each. A failure is logged and the next step runs. */
  async run(steps: readonly Step[]): Promise<void> {
    for (const step of steps) {
      if (isQuitting()) return;
      const started = this.#start(step);
      if (!step.inBackground) await started;
    }
  }

  /** Calls the disposers of one shutdown slot. */
  async dispose(slot: string, ...args: Parameters<Disposer>): Promise<void> {
    const inSlot = this.#started.filter(({ step }) => step.stop === slot);
    await Promise.all(inSlot.map(({ dispose }) => Promise.try(dispose, ...args)));
  }

  /** Calls the disposers that have no slot, last started first. The process doesn't wait for them. */
  disposeAtExit(): void {
    for (const { step, dispose } of this.#started.toReversed()) {
      if (step.stop) continue;
      Promise.try(dispose, 'will-quit').catch((error) =>
        console.error(`[main] stopping ${step.name} failed:`, error),
      );
    }
  }

  async #start(step: Step): Promise<void> {
    try {
      const dispose = await step.start();
      if (dispose) this.#started.push({ step, dispose });
    } catch (error) {
      console.error(`[main] ${step.name} failed:`, error);
    }
  }
}
