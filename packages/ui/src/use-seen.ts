import { type RefObject, useEffect, useState } from 'react';

const tickMs = 50;
/** Ticks are counted because one late tick after a busy moment shows nothing to the user. */
const ticksToSee = 10;

/**
 * True once the element has been visible for half a second. A question's buttons wait for it, so that
 * a click meant for what stood there before, such as the second of a double click, answers nothing.
 */
export function useSeen(element: RefObject<Element | null>): boolean {
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    let ticks = 0;
    const timer = setInterval(() => {
      const isVisible =
        !document.hidden && element.current?.checkVisibility({ visibilityProperty: true });
      ticks = isVisible ? ticks + 1 : 0;
      if (ticks < ticksToSee) return;
      clearInterval(timer);
      setSeen(true);
    }, tickMs);
    return () => clearInterval(timer);
  }, [element]);
  return isSeen;
}
