// Keeps the end of a growing list in sight, gliding rather than jumping from line to line, until
// the reader scrolls up.

/** The newest text is never further out of sight than this. */
const longestLag = 120;

export class EndFollower {
  isFollowing = true;
  private readonly box: HTMLElement;
  private lastTop = 0;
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

  /** Call when the box has been scrolled, by whomever. */
  noteScroll(): void {
    const { scrollTop } = this.box;
    if (this.endTop() - scrollTop < 2) this.isFollowing = true;
    else if (scrollTop < this.lastTop) this.isFollowing = false;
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
