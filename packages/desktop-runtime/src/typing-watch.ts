import { setTimeout as sleep } from 'node:timers/promises';
import type { KeyInput, Typing } from './interface.ts';

const PAUSE_MS = 1000;

export class TypingWatch implements Typing {
  lastAt = Number.NEGATIVE_INFINITY;
  #isOver = true;

  noteKey({ type, key, control, meta }: KeyInput): void {
    if (type === 'keyUp') return;
    this.lastAt = performance.now();
    // Whoever presses one of these may expect a dialog.
    this.#isOver = control || meta || ['Enter', 'Escape', 'Tab'].includes(key);
  }

  noteClick(): void {
    this.#isOver = true;
  }

  async pause(): Promise<void> {
    for (;;) {
      const restMs = this.lastAt + PAUSE_MS - performance.now();
      if (this.#isOver || restMs <= 0) return;
      await sleep(restMs);
    }
  }
}
