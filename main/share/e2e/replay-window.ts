// Decides whether a received frame's counter is new.
import { isFrameCounter } from './frame.ts';

const DEFAULT_VISITOR_WINDOW_SIZE = 64;

export type VisitorReplayRejection = 'within-window-replay' | 'out-of-window-old';
type VisitorReplayResult = { accept: true } | { accept: false; rejection: VisitorReplayRejection };

export interface VisitorReplayStrategy {
  getExpected(): number;
  /** Changes nothing, so that a forged frame leaves no trace. */
  check(counter: number): VisitorReplayResult;
  /** Only for a counter that was accepted and whose frame has been authenticated. */
  commit(counter: number): void;
}

/** Size 0 accepts only the next counter in sequence. */
export const createVisitorReplayStrategy = (windowSize?: number): VisitorReplayStrategy =>
  windowSize === 0 ? new VisitorStrictEquality() : new VisitorSlidingWindow(windowSize);

class VisitorSlidingWindow implements VisitorReplayStrategy {
  readonly windowSize: number;
  #highest = -1;
  /** Bit k stands for the counter k below the highest. */
  #bitmap = 0n;

  constructor(windowSize = DEFAULT_VISITOR_WINDOW_SIZE) {
    if (!Number.isInteger(windowSize) || windowSize < 1 || windowSize > 1024) {
      throw new RangeError(`VisitorSlidingWindow: windowSize must be 1..1024, got ${windowSize}`);
    }
    this.windowSize = windowSize;
  }

  getHighest = () => this.#highest;
  getBitmap = () => this.#bitmap;
  getExpected = () => (this.#highest + 1) >>> 0;

  check(counter: number): VisitorReplayResult {
    const offset = this.#offsetOf(counter);
    if (offset >= this.windowSize) return { accept: false, rejection: 'out-of-window-old' };
    if (this.#isSeen(offset)) return { accept: false, rejection: 'within-window-replay' };
    return { accept: true };
  }

  commit(counter: number): void {
    const offset = this.#offsetOf(counter);
    if (this.#isSeen(offset)) {
      throw new Error(
        `VisitorSlidingWindow.commit: counter ${counter} already seen (caller violated two-phase contract)`,
      );
    }
    if (offset < 0) {
      const shift = BigInt(Math.min(-offset, this.windowSize));
      this.#bitmap = BigInt.asUintN(this.windowSize, (this.#bitmap << shift) | 1n);
      this.#highest = counter;
    } else if (offset < this.windowSize) {
      this.#bitmap |= 1n << BigInt(offset);
    }
  }

  /** Negative for a counter above the highest. */
  #offsetOf(counter: number): number {
    if (isFrameCounter(counter)) return this.#highest - counter;
    throw new RangeError(`VisitorSlidingWindow: counter ${counter} out of uint32 range`);
  }

  #isSeen(offset: number): boolean {
    return offset >= 0 && ((this.#bitmap >> BigInt(offset)) & 1n) === 1n;
  }
}

class VisitorStrictEquality implements VisitorReplayStrategy {
  #expected = 0;

  getExpected = () => this.#expected;

  check(counter: number): VisitorReplayResult {
    if (counter === this.#expected) return { accept: true };
    return { accept: false, rejection: 'within-window-replay' };
  }

  commit(): void {
    this.#expected = (this.#expected + 1) >>> 0;
  }
}
