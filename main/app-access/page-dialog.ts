import type { DesktopWindow, MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../core/desktop.ts';
import type { Caller } from '../ipc/registry.ts';

export type AskingPage = Pick<Caller, 'isAlive' | 'onGone'>;

/**
 * Asks on behalf of an app's page, and returns the button. The question closes with the page. Then, and
 * if its window closes, the user has not answered: the result is undefined.
 */
export async function askForPage(
  page: AskingPage | undefined,
  options: MessageBoxOptions,
  window: DesktopWindow | undefined,
): Promise<number | undefined> {
  if (page?.isAlive() === false) return undefined;
  const closing = new AbortController();
  const gone = Promise.withResolvers<undefined>();
  const stopWatching = page?.onGone(() => {
    closing.abort();
    gone.resolve(undefined);
  });
  const shown = getDesktop().dialogs.message(options, window, closing.signal);
  const answer = await Promise.race([shown, gone.promise]).finally(stopWatching);
  return answer?.isUnanswered ? undefined : answer?.button;
}
