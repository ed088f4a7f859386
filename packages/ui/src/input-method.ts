// An input method editor (IME) consumes keys while it composes. Browsers signal this in several
// ways, and no single one is reliable.

const graceMs = 120;

type Key = Pick<KeyboardEvent, 'isComposing' | 'keyCode' | 'key'>;

export const isComposing = ({ isComposing, keyCode, key }: Key) =>
  isComposing || keyCode === 229 || key === 'Process';

export class Composition {
  private isOpen = false;
  private endedAt = Number.NEGATIVE_INFINITY;

  start(): void {
    this.isOpen = true;
  }

  end(now = performance.now()): void {
    this.isOpen = false;
    this.endedAt = now;
  }

  /** The Enter that confirms a composition can arrive just after its end. */
  ownsKey(key: Key, now = performance.now()): boolean {
    return this.isOpen || isComposing(key) || now - this.endedAt < graceMs;
  }
}
