// Decides which rows of a virtualised list are mounted, and tracks the scroll position. The
// browser's scroll anchoring keeps the position when rows above are taller than estimated.
import { flushSync } from 'react-dom';
import { EndFollower } from './end-follower.ts';

export interface Row {
  key: string;
}

interface Range {
  first: number;
  /** The index after the last mounted row. */
  end: number;
  /** The total heights of the unmounted rows above and below. */
  above: number;
  below: number;
}

/**
 * Rows are mounted this far beyond the viewport; the range updates when a third of that is left.
 */
const overscanPx = 900;
const nearTopPx = 300;
/** The most rows that stay mounted only because of a text selection. */
const maxSelectedRows = 100;
/** Beyond this distance from the end, the list shows a button to jump back. */
const nearEndPx = 200;
const inputEvents = ['wheel', 'touchmove', 'pointerdown', 'keydown', 'focusin'];

export class ListView<R extends Row> {
  onNearTop: () => void = () => {};
  /** The user has scrolled away from the end. */
  isAway = false;
  private readonly heights = new Map<string, number>();
  private readonly estimateHeight: (row: R) => number;
  private readonly rerender: () => void;
  private box: HTMLElement | undefined;
  private content: Element | undefined;
  private follower: EndFollower | undefined;
  /** The row at the top of the viewport; undefined while the list follows its end. */
  private anchorKey: string | undefined;
  private seenTop = 0;
  private focused: Element | null = null;
  private rows: readonly R[] = [];
  private range: Range = { first: 0, end: 0, above: 0, below: 0 };

  constructor(estimateHeight: (row: R) => number, rerender: () => void) {
    this.estimateHeight = estimateHeight;
    this.rerender = rerender;
  }

  /** `content` is the parent of the row elements, each of which has a `data-row-key`. */
  attach(box: HTMLElement, content: Element): () => void {
    this.box = box;
    this.content = content;
    const follower = new EndFollower(box);
    this.follower = follower;
    const detached = new AbortController();
    const options = { passive: true, signal: detached.signal };
    box.addEventListener('scroll', () => this.handleScroll(box, follower), options);
    box.addEventListener(
      'pointerdown',
      (press) => this.pauseWhileSelecting(press, box, follower),
      options,
    );
    for (const event of inputEvents) {
      box.addEventListener(event, (input) => follower.handleInput(input), options);
    }
    const observer = new ResizeObserver(() => {
      this.measure();
      follower.follow();
      this.updateIsAway(box, follower);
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
    for (let room = anchor < 0 ? boxHeight + overscanPx : overscanPx; first > 0 && room > 0; ) {
      room -= this.heightOf(rows[--first]);
    }
    let end = start;
    for (let room = boxHeight + overscanPx; end < rows.length && room > 0; ) {
      room -= this.heightOf(rows[end++]);
    }
    for (const index of this.selectedRows(rows)) {
      if (index < first && first - index <= maxSelectedRows) first = index;
      if (index >= end && index - end < maxSelectedRows) end = index + 1;
    }
    return { first, end, above: this.sum(rows, 0, first), below: this.sum(rows, end, rows.length) };
  }

  /** The rows where the selection starts and ends. They must stay mounted for copying to work. */
  private selectedRows(rows: readonly R[]): number[] {
    const selection = document.getSelection();
    if (selection?.type !== 'Range' || !this.content?.contains(selection.anchorNode)) return [];
    return [selection.anchorNode, selection.focusNode].flatMap((node) => {
      const element = node?.parentElement?.closest<HTMLElement>('[data-row-key]');
      const index = rows.findIndex(({ key }) => key === element?.dataset.rowKey);
      return index < 0 ? [] : [index];
    });
  }

  /** Call after every render, before the paint. */
  settle(rows: readonly R[], range: Range): void {
    this.rows = rows;
    this.range = range;
    if (!this.box || !this.content) return;
    // The focused row was unmounted: focus the list, so that keyboard scrolling keeps working.
    const hasLostFocus = this.focused?.isConnected === false;
    if (hasLostFocus && document.activeElement === document.body) {
      this.box.focus({ preventScroll: true });
    }
    this.measure();
    this.keepPlaceAtTop(this.box);
    this.follower?.follow();
    const shown = this.box.getBoundingClientRect();
    const { top, bottom } = this.content.getBoundingClientRect();
    // Rows that are shorter than estimated can leave a gap in the viewport.
    const hasGapAbove = range.first > 0 && top > shown.top;
    const hasGapBelow = range.end < rows.length && bottom < shown.bottom;
    if (!hasGapAbove && !hasGapBelow) return;
    // The browser may have scrolled since the last scroll event.
    this.anchorAt(this.box.scrollTop);
    const { first, end } = this.rangeOf(rows);
    if (first !== range.first || end !== range.end) this.rerender();
  }

  private anchorAt(top: number): void {
    this.anchorKey = this.follower?.isFollowing ? undefined : this.rowAt(top)?.key;
  }

  /** Pauses following while the pointer is down, and keeps it paused if the user selected text. */
  private pauseWhileSelecting(press: PointerEvent, box: HTMLElement, follower: EndFollower): void {
    const isOnScrollBar = press.target === box && press.offsetX >= box.clientWidth;
    if (!follower.isFollowing || press.button !== 0 || isOnScrollBar) return;
    follower.isFollowing = false;
    this.anchorAt(box.scrollTop);
    const release = new AbortController();
    const resume = () => {
      release.abort();
      if (document.getSelection()?.type === 'Range') return;
      follower.isFollowing = true;
      this.anchorKey = undefined;
      this.rerender();
    };
    for (const event of ['pointerup', 'pointercancel']) {
      window.addEventListener(event, resume, { signal: release.signal });
    }
  }

  private handleScroll(box: HTMLElement, follower: EndFollower): void {
    follower.handleScroll();
    const { scrollTop, scrollHeight, clientHeight } = box;
    this.seenTop = scrollTop;
    this.anchorAt(scrollTop);
    if (scrollTop < nearTopPx) this.onNearTop();
    const { first, end, above, below } = this.range;
    const isShortAbove = first > 0 && scrollTop - above < overscanPx / 3;
    const bottomRoom = scrollHeight - below - (scrollTop + clientHeight);
    const isShortBelow = end < this.rows.length && bottomRoom < overscanPx / 3;
    // Render synchronously, because the next frame already shows the new position.
    if (isShortAbove || isShortBelow) flushSync(this.rerender);
    this.updateIsAway(box, follower);
  }

  private updateIsAway(box: HTMLElement, { isFollowing }: EndFollower): void {
    const { scrollTop, scrollHeight, clientHeight } = box;
    const isAway = !isFollowing && scrollHeight - clientHeight - scrollTop > nearEndPx;
    if (isAway === this.isAway) return;
    this.isAway = isAway;
    this.rerender();
  }

  private rowAt(top: number): R | undefined {
    let bottom = 0;
    return this.rows.find((row) => {
      bottom += this.heightOf(row);
      return bottom > top;
    });
  }

  /** Browsers disable scroll anchoring at `scrollTop` 0, so restore the position by hand. */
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
