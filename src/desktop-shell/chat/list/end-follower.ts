// Smoothly scrolls a growing list to its end, until the user scrolls up.

/** The furthest that the scroll position may lag behind the end. */
const maxLagPx = 120;

/**
 * A larger upward scroll is always the user's; a smaller one can also come from shrinking content.
 */
const userScrollPx = 200;
/** For this long after wheel, key or pointer input, any upward scroll counts as the user's. */
const intentMs = 300;

export class EndFollower {
  isFollowing = true;
  private readonly box: HTMLElement;
  private lastTop = 0;
  // Not 0, which would count as recent input just after the page has loaded.
  private lastInputAt = Number.NEGATIVE_INFINITY;
  private leftAt = Number.NEGATIVE_INFINITY;
  private frame = 0;

  constructor(box: HTMLElement) {
    this.box = box;
  }

  /** Scrolls to the end without animation. */
  jump(): void {
    this.isFollowing = true;
    this.scrollTo(this.endTop());
  }

  /** Call after each change of the content. */
  follow(): void {
    if (!this.isFollowing || this.frame) return;
    const step = () => {
      const gap = this.endTop() - this.box.scrollTop;
      const isThere = !this.isFollowing || gap < 1;
      this.frame = isThere ? 0 : requestAnimationFrame(step);
      if (!isThere) this.scrollTo(this.box.scrollTop + Math.max(1, gap / 4, gap - maxLagPx));
    };
    step();
  }

  /** Call on wheel, key or pointer input in the list. */
  handleInput(event?: Event): void {
    this.lastInputAt = performance.now();
    // Stop following immediately, or each new line would cancel the browser's smooth scroll.
    if (event && isScrollUpInput(event) && this.box.scrollTop > 0) {
      this.isFollowing = false;
      this.leftAt = this.lastInputAt;
    } else if (event instanceof KeyboardEvent && event.key === 'End') {
      this.jump();
    }
  }

  /** Call on every scroll event, whether caused by the user or by code. */
  handleScroll(): void {
    const { scrollTop } = this.box;
    const stepUp = this.lastTop - scrollTop;
    const now = performance.now();
    const hasRecentInput = now - this.lastInputAt < intentMs;
    if (this.endTop() - scrollTop < 2) {
      this.isFollowing = stepUp < 0 || now - this.leftAt > intentMs;
    } else if (stepUp > userScrollPx || (stepUp > 0 && hasRecentInput)) {
      this.isFollowing = false;
      // Dragging the scroll bar only fires an input event at its start.
      this.handleInput();
    }
    this.lastTop = scrollTop;
  }

  dispose(): void {
    cancelAnimationFrame(this.frame);
  }

  private scrollTo(top: number): void {
    this.box.scrollTop = top;
    this.lastTop = this.box.scrollTop;
  }

  private endTop(): number {
    return this.box.scrollHeight - this.box.clientHeight;
  }
}

function isScrollUpInput(event: Event): boolean {
  if (event instanceof WheelEvent) return event.deltaY < 0 && !event.ctrlKey;
  if (!(event instanceof KeyboardEvent)) return false;
  const isSpaceUp = event.key === ' ' && event.shiftKey && event.target === event.currentTarget;
  return isSpaceUp || ['ArrowUp', 'PageUp', 'Home'].includes(event.key);
}
