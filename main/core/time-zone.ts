// Node reads the system's time zone only once. After a journey, scheduled agent runs and the time that
// the agent is told would otherwise follow the old zone until the next start.
import type { Disposer } from './shutdown.ts';

const CHECK_EVERY_MS = 5000;

export function followTimeZone(): Disposer {
  const timer = setInterval(() => {
    // Any change to the variable makes Node read the zone again, even removing what isn't there.
    if (process.env.TZ === undefined) delete process.env.TZ;
  }, CHECK_EVERY_MS).unref();
  return () => clearInterval(timer);
}
