import { desktopAPI } from '../../desktop-api.ts';

/** How long a user who writes may think. Whoever has just used a terminal typed here earlier. */
const WRITING_PAUSE_MS = 10_000;

/**
 * Whether another app on the screen would take the keyboard from a user who is writing, in whichever
 * page. Keys pressed before `askedAt` don't count: with them the user may have asked for that app.
 */
export async function isUserWriting(askedAt = 0): Promise<boolean> {
  const withinMs = Math.min(WRITING_PAUSE_MS, Date.now() - askedAt);
  return (await desktopAPI()?.hasUserTyped?.(withinMs)) === true;
}
