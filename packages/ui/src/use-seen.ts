import { type RefObject, useEffect, useState } from 'react';

const tickMs = 50;
/** Ticks are counted because one late tick after a busy moment shows nothing to the user. */
const ticksToSee = 10;

/**
 * True once the element has been visible for half a second without a click. A question's buttons wait for
 * it, so that a click meant for what stood there before, such as one of a series, answers nothing.
 */
export function useSeen(element: RefObject<Element | null>): boolean {
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    let ticks = 0;
    const restart = () => {
      ticks = 0;
    };
    const stop = () => {
      clearInterval(timer);
      document.removeEventListener('pointerdown', restart, true);
    };
    document.addEventListener('pointerdown', restart, true);
    const timer = setInterval(() => {
      const isVisible =
        !document.hidden && element.current?.checkVisibility({ visibilityProperty: true });
      ticks = isVisible ? ticks + 1 : 0;
      if (ticks < ticksToSee) return;
      stop();
      setSeen(true);
    }, tickMs);
    return stop;
  }, [element]);
  return isSeen;
}
