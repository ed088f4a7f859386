import { desktopAPI } from '../../desktop-api.ts';

/**
 * Whether another app on the screen would take the keyboard from a user who is writing, in whichever
 * page. Keys pressed before `askedAt` don't count: with them the user may have asked for that app.
 */
export async function isUserWriting(askedAt = 0): Promise<boolean> {
  return (await desktopAPI()?.isUserWriting?.(Date.now() - askedAt)) === true;
}
