import type { Cancellable, Listens, Remove } from './interface.ts';

/** A typed event emitter. A listener that throws does not affect the others. */
export class Listeners<Events> implements Listens<Events> {
  #listeners = new Map<keyof Events, Set<(detail: never) => void>>();

  on<E extends keyof Events>(event: E, listener: (detail: Events[E]) => void): Remove {
    // Wrapped, so that the same listener can be added twice.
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

  /** Emits a cancellable event; true if a listener cancelled it. */
  ask<E extends keyof Events>(event: E): boolean {
    let isCancelled = false;
    const cancellable: Cancellable = {
      cancel: () => {
        isCancelled = true;
      },
    };
    this.emit(event, cancellable as Events[E]);
    return isCancelled;
  }
}
