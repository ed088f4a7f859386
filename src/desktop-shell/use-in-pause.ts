import { useEffect, useState } from 'react';
import { desktopAPI } from '../desktop-api.ts';

/**
 * For a dialog that opens by itself, and takes the keyboard: what it shows, or nothing until the user
 * pauses in typing.
 */
export function useInPause<T>(request: T): T | null {
  const isWanted = Boolean(request);
  const [mayOpen, setMayOpen] = useState(false);
  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    const open = () => isCurrent && setMayOpen(true);
    void Promise.resolve(desktopAPI()?.untilTypingPauses?.()).then(open, open);
    return () => {
      isCurrent = false;
      setMayOpen(false);
    };
  }, [isWanted]);
  return isWanted && mayOpen ? request : null;
}
