// Which rows of a long list exist as elements, and where the list stands. The browser's own scroll
// anchoring keeps the reader's place when rows above turn out higher than estimated.
import { flushSync } from 'react-dom';
import { EndFollower } from './end-follower.ts';

export interface Row {
  key: string;
}

export interface Range {
  first: number;
  /** The first row behind the range. */
  end: number;
  /** The heights of the rows before and behind it. */
  above: number;
  below: number;
}

/** Rows exist this far beyond the visible ones, and are renewed when a third of that is left. */
const margin = 900;
const topReach = 300;
/** So many rows exist at most only because their text is marked. */
const longestMarked = 100;
/** Further from the end the list offers a way back to it. */
const endReach = 200;
const touches = ['wheel', 'touchmove', 'pointerdown', 'keydown', 'focusin'];

export class ListView<R extends Row> {
  onNearTop: () => void = () => {};
  /** The reader has gone up and left the end behind. */
  isAway = false;
  private readonly heights = new Map<string, number>();
  private readonly estimateHeight: (row: R) => number;
  private readonly redraw: () => void;
  private box: HTMLElement | undefined;
  private content: Element | undefined;
  private follower: EndFollower | undefined;
  /** The row at the upper edge of the box; none while the list stands at its end. */
  private anchorKey: string | undefined;
  private seenTop = 0;
  private focused: Element | null = null;
  private rows: readonly R[] = [];
  private range: Range = { first: 0, end: 0, above: 0, below: 0 };

  constructor(estimateHeight: (row: R) => number, redraw: () => void) {
    this.estimateHeight = estimateHeight;
    this.redraw = redraw;
  }

  /** `content` holds the elements of the rows, each with its key. */
  attach(box: HTMLElement, content: Element): () => void {
    this.box = box;
    this.content = content;
    const follower = new EndFollower(box);
    this.follower = follower;
    const detached = new AbortController();
    const options = { passive: true, signal: detached.signal };
    box.addEventListener('scroll', () => this.noteScroll(box, follower), options);
    box.addEventListener('pointerdown', (press) => this.holdStill(press, box, follower), options);
    for (const event of touches) {
      box.addEventListener(event, (touch) => follower.noteTouch(touch), options);
    }
    const observer = new ResizeObserver(() => {
      this.measure();
      follower.keepUp();
      this.noteDistance(box, follower);
    });
    observer.observe(box);
    observer.observe(content);
    return () => {
      detached.abort();
      observer.disconnect();
      follower.dispose();
    };
  }

  showEnd(): void {
    this.anchorKey = undefined;
    this.follower?.jump();
  }

  rangeOf(rows: readonly R[]): Range {
    const focused = document.activeElement;
    this.focused = this.content?.contains(focused) ? focused : null;
    const boxHeight = this.box?.clientHeight ?? window.innerHeight;
    const anchor = this.anchorKey ? rows.findIndex(({ key }) => key === this.anchorKey) : -1;
    const start = anchor < 0 ? rows.length : anchor;
    let first = start;
    for (let room = anchor < 0 ? boxHeight + margin : margin; first > 0 && room > 0; ) {
      room -= this.heightOf(rows[--first]);
    }
    let end = start;
    for (let room = boxHeight + margin; end < rows.length && room > 0; ) {
      room -= this.heightOf(rows[end++]);
    }
    for (const index of this.markedRows(rows)) {
      if (index < first && first - index <= longestMarked) first = index;
      if (index >= end && index - end < longestMarked) end = index + 1;
    }
    return { first, end, above: this.sum(rows, 0, first), below: this.sum(rows, end, rows.length) };
  }

  /** Where marked text begins and ends: it can only be copied as long as it exists. */
  private markedRows(rows: readonly R[]): number[] {
    const marked = document.getSelection();
    if (marked?.type !== 'Range' || !this.content?.contains(marked.anchorNode)) return [];
    return [marked.anchorNode, marked.focusNode].flatMap((node) => {
      const element = node?.parentElement?.closest<HTMLElement>('[data-row-key]');
      const index = rows.findIndex(({ key }) => key === element?.dataset.rowKey);
      return index < 0 ? [] : [index];
    });
  }

  /** Call with each new picture, before it is painted. */
  settle(rows: readonly R[], range: Range): void {
    this.rows = rows;
    this.range = range;
    if (!this.box || !this.content) return;
    // The row that had the focus is gone: the keys shall go on scrolling.
    const hasLostFocus = this.focused?.isConnected === false;
    if (hasLostFocus && document.activeElement === document.body) {
      this.box.focus({ preventScroll: true });
    }
    this.measure();
    this.keepPlaceAtTop(this.box);
    this.follower?.keepUp();
    const shown = this.box.getBoundingClientRect();
    const { top, bottom } = this.content.getBoundingClientRect();
    // Rows that turned out lower than estimated have left a gap.
    const hasGapAbove = range.first > 0 && top > shown.top;
    const hasGapBelow = range.end < rows.length && bottom < shown.bottom;
    if (!hasGapAbove && !hasGapBelow) return;
    // The browser may have moved the box since it last told of a scroll.
    this.anchorAt(this.box.scrollTop);
    const { first, end } = this.rangeOf(rows);
    if (first !== range.first || end !== range.end) this.redraw();
  }

  private anchorAt(top: number): void {
    this.anchorKey = this.follower?.isFollowing ? undefined : this.rowAt(top)?.key;
  }

  /** Words must not move away while somebody marks them; once marked, they stay in sight. */
  private holdStill(press: PointerEvent, box: HTMLElement, follower: EndFollower): void {
    const isOnScrollBar = press.target === box && press.offsetX >= box.clientWidth;
    if (!follower.isFollowing || press.button !== 0 || isOnScrollBar) return;
    follower.isFollowing = false;
    this.anchorAt(box.scrollTop);
    const release = new AbortController();
    const goOn = () => {
      release.abort();
      if (document.getSelection()?.type === 'Range') return;
      follower.isFollowing = true;
      this.anchorKey = undefined;
      this.redraw();
    };
    for (const event of ['pointerup', 'pointercancel']) {
      window.addEventListener(event, goOn, { signal: release.signal });
    }
  }

  private noteScroll(box: HTMLElement, follower: EndFollower): void {
    follower.noteScroll();
    const { scrollTop, scrollHeight, clientHeight } = box;
    this.seenTop = scrollTop;
    this.anchorAt(scrollTop);
    if (scrollTop < topReach) this.onNearTop();
    const { first, end, above, below } = this.range;
    const isShortAbove = first > 0 && scrollTop - above < margin / 3;
    const bottomRoom = scrollHeight - below - (scrollTop + clientHeight);
    const isShortBelow = end < this.rows.length && bottomRoom < margin / 3;
    // At once: the next picture already shows the new place.
    if (isShortAbove || isShortBelow) flushSync(this.redraw);
    this.noteDistance(box, follower);
  }

  private noteDistance(box: HTMLElement, { isFollowing }: EndFollower): void {
    const { scrollTop, scrollHeight, clientHeight } = box;
    const isAway = !isFollowing && scrollHeight - clientHeight - scrollTop > endReach;
    if (isAway === this.isAway) return;
    this.isAway = isAway;
    this.redraw();
  }

  private rowAt(top: number): R | undefined {
    let bottom = 0;
    return this.rows.find((row) => {
      bottom += this.heightOf(row);
      return bottom > top;
    });
  }

  /** At its very top a box has no scroll anchoring. */
  private keepPlaceAtTop(box: HTMLElement): void {
    const isThere = this.seenTop === 0 && box.scrollTop === 0;
    if (!isThere || !this.anchorKey) return;
    const row = this.content?.querySelector(`[data-row-key="${CSS.escape(this.anchorKey)}"]`);
    if (row) box.scrollTop = row.getBoundingClientRect().top - box.getBoundingClientRect().top;
  }

  private measure(): void {
    for (const element of this.content?.children ?? []) {
      const { rowKey } = (element as HTMLElement).dataset;
      if (rowKey) this.heights.set(rowKey, element.getBoundingClientRect().height);
    }
  }

  private heightOf(row: R | undefined): number {
    return row ? (this.heights.get(row.key) ?? this.estimateHeight(row)) : 0;
  }

  private sum(rows: readonly R[], first: number, end: number): number {
    let height = 0;
    for (let index = first; index < end; index++) height += this.heightOf(rows[index]);
    return height;
  }
}
