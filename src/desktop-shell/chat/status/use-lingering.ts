import { useEffect, useState } from 'react';

/** True at once, and false only when nothing has been active for a while: nothing flickers. */
export function useLingering(isActive: boolean, lingerMs: number): boolean {
  const [isLingering, setLingering] = useState(isActive);
  useEffect(() => {
    if (isActive) {
      setLingering(true);
      return;
    }
    const timer = setTimeout(() => setLingering(false), lingerMs);
    return () => clearTimeout(timer);
  }, [isActive, lingerMs]);
  return isActive || isLingering;
}
