import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';

/**
 * Moves an app's view into the App Window. The view may not exist yet, so a refusal is retried for as
 * long as `retryAfterMs` returns a delay. Attempts count from 1.
 */
export async function openInAppWindow(
  appId: string,
  retryAfterMs: (attempt: number, error: string) => number | undefined,
  signal?: AbortSignal,
): Promise<void> {
  for (let attempt = 1; !signal?.aborted; attempt++) {
    const error = await requestWindow(appId);
    if (error === undefined || signal?.aborted) return;
    const delayMs = retryAfterMs(attempt, error);
    if (delayMs === undefined) {
      console.warn(`[app-store] openInNewWindow failed for ${appId}: ${error}`);
      return;
    }
    await new Promise((resolve) => setTimeout(resolve, delayMs));
  }
}

/** Returns the error, if any. */
async function requestWindow(appId: string): Promise<string | undefined> {
  try {
    const reply = await desktopAPI()?.appViewOpenInNewWindow?.(appId);
    return reply?.ok ? undefined : (reply?.error ?? 'NO_API');
  } catch (error) {
    return messageOf(error);
  }
}
