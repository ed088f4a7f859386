import type { Cancellable, Listens, Remove } from './interface.ts';

/** Keeps listeners and tells them; one that throws does not disturb the others. */
export class Listeners<Events> implements Listens<Events> {
  #listeners = new Map<keyof Events, Set<(detail: never) => void>>();

  on<E extends keyof Events>(event: E, listener: (detail: Events[E]) => void): Remove {
    // A function of its own each time, so that the same listener can be added twice.
    const entry = (detail: Events[E]) => listener(detail);
    const entries = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, entries.add(entry));
    return () => {
      entries.delete(entry);
    };
  }

  once<E extends keyof Events>(event: E, listener: (detail: Events[E]) => void): Remove {
    const remove = this.on(event, (detail) => {
      remove();
      listener(detail);
    });
    return remove;
  }

  emit<E extends keyof Events>(event: E, detail: Events[E]): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) {
      try {
        listener(detail as never);
      } catch (error) {
        console.error(`[desktop-runtime] a listener of '${String(event)}' failed:`, error);
      }
    }
  }

  /** Tells listeners that may cancel; true when one did. */
  ask<E extends keyof Events>(event: E): boolean {
    let isCancelled = false;
    const cancellable: Cancellable = {
      get isCancelled() {
        return isCancelled;
      },
      cancel: () => {
        isCancelled = true;
      },
    };
    this.emit(event, cancellable as Events[E]);
    return isCancelled;
  }
}
