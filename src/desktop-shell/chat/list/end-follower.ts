// Keeps the end of a growing list in sight, gliding rather than jumping from line to line, until
// the reader scrolls up.

/** The newest text is never further out of sight than this. */
const longestLag = 120;

/** A step up that nobody can have missed; smaller ones also come from text that got shorter. */
const certainStep = 200;
/** So long after a touch of wheel, key or pointer a small step up is the reader's. */
const intentMs = 300;

export class EndFollower {
  isFollowing = true;
  private readonly box: HTMLElement;
  private lastTop = 0;
  // Not 0: that moment is less than `intentMs` ago while the page is young.
  private touchedAt = Number.NEGATIVE_INFINITY;
  private leftAt = Number.NEGATIVE_INFINITY;
  private frame = 0;

  constructor(box: HTMLElement) {
    this.box = box;
  }

  /** Before anything has been painted, and when the reader asks for the end. */
  jump(): void {
    this.isFollowing = true;
    this.scrollTo(this.endTop());
  }

  /** Call after each change of the content. */
  keepUp(): void {
    if (!this.isFollowing || this.frame) return;
    const step = () => {
      const gap = this.endTop() - this.box.scrollTop;
      const isThere = !this.isFollowing || gap < 1;
      this.frame = isThere ? 0 : requestAnimationFrame(step);
      if (!isThere) this.scrollTo(this.box.scrollTop + Math.max(1, gap / 4, gap - longestLag));
    };
    step();
  }

  /** Call when the reader uses wheel, key or pointer on the box. */
  noteTouch(event?: Event): void {
    this.touchedAt = performance.now();
    // At once: each new line would otherwise break off the browser's gliding to the place asked for.
    if (event && asksForUp(event) && this.box.scrollTop > 0) {
      this.isFollowing = false;
      this.leftAt = this.touchedAt;
    } else if (event instanceof KeyboardEvent && event.key === 'End') {
      this.jump();
    }
  }

  /** Call when the box has been scrolled, by whomever. */
  noteScroll(): void {
    const { scrollTop } = this.box;
    const stepUp = this.lastTop - scrollTop;
    const now = performance.now();
    const isTouched = now - this.touchedAt < intentMs;
    if (this.endTop() - scrollTop < 2) {
      this.isFollowing = stepUp < 0 || now - this.leftAt > intentMs;
    } else if (stepUp > certainStep || (stepUp > 0 && isTouched)) {
      this.isFollowing = false;
      // A dragged scroll bar tells of its start only.
      this.noteTouch();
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

function asksForUp(event: Event): boolean {
  if (event instanceof WheelEvent) return event.deltaY < 0 && !event.ctrlKey;
  if (!(event instanceof KeyboardEvent)) return false;
  const isSpaceUp = event.key === ' ' && event.shiftKey && event.target === event.currentTarget;
  return isSpaceUp || ['ArrowUp', 'PageUp', 'Home'].includes(event.key);
}
