import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { TranscriptFrame, TranscriptRenderer } from './renderer.ts';

const pinnedWithinPx = 48;
/** A scroll upwards starts slowly, and following the end would cancel it. */
const scrollStartMs = 250;

/** Keeps the log at its end while the user is there, and keeps the keyboard focus inside it. */
export function useFollowEnd(
  renderer: TranscriptRenderer,
  frame: TranscriptFrame,
): RefObject<HTMLDivElement | null> {
  const logRef = useRef<HTMLDivElement>(null);
  const before = useRef({ isAtEnd: true, hasFocus: false });

  useLayoutEffect(() => {
    const log = logRef.current;
    if (!log) return;
    let wasHidden = log.clientHeight === 0;
    let leftAt = Number.NEGATIVE_INFINITY;
    // Only the user's scrolling leaves the end. A zoom moves it away, as longer lines do.
    let isPinned = true;
    const noteScroll = () => {
      isPinned = log.scrollHeight - log.scrollTop - log.clientHeight < pinnedWithinPx;
    };
    const isAtEnd = () => isPinned && performance.now() - leftAt > scrollStartMs;
    const noteScrollUp = (event: WheelEvent | KeyboardEvent) => {
      const isUp = 'deltaY' in event ? event.deltaY < 0 : /^(ArrowUp|PageUp|Home)$/.test(event.key);
      if (isUp && log.scrollTop > 0) leftAt = performance.now();
    };
    const listening = new AbortController();
    log.addEventListener('scroll', noteScroll, { passive: true, signal: listening.signal });
    log.addEventListener('wheel', noteScrollUp, { passive: true, signal: listening.signal });
    log.addEventListener('keydown', noteScrollUp, { signal: listening.signal });

    // The log shrinks when the composer grows.
    const observer = new ResizeObserver(() => {
      if (wasHidden || isAtEnd()) log.scrollTop = log.scrollHeight;
      wasHidden = log.clientHeight === 0;
    });
    observer.observe(log);
    // What was added while the page was hidden could not be scrolled to, nor does it change the size.
    const visibility = new IntersectionObserver(() => {
      if (isAtEnd()) log.scrollTop = log.scrollHeight;
    });
    visibility.observe(log);

    // Listeners run before React changes the DOM.
    const unsubscribe = renderer.subscribe(() => {
      before.current = { isAtEnd: isAtEnd(), hasFocus: log.contains(document.activeElement) };
    });
    return () => {
      listening.abort();
      observer.disconnect();
      visibility.disconnect();
      unsubscribe();
    };
  }, [renderer]);

  // A user who has scrolled up must see the message that they send.
  const lastUserKey = frame.blocks
    .flatMap(({ rows }) => rows)
    .findLast(({ kind }) => kind === 'user')?.key;
  useLayoutEffect(() => {
    if (lastUserKey) before.current.isAtEnd = true;
  }, [lastUserKey]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs after each frame is committed
  useLayoutEffect(() => {
    const log = logRef.current;
    if (!log) return;
    const { isAtEnd, hasFocus } = before.current;
    if (isAtEnd) log.scrollTop = log.scrollHeight;
    // The focused control left with its row, as an answered card does.
    if (hasFocus && document.activeElement === document.body && document.hasFocus()) {
      log.focus({ preventScroll: true });
    }
  }, [frame]);

  return logRef;
}
