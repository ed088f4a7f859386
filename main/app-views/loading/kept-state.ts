// What the user has typed into an app, from one load of its page to the next.
import { callSource } from '@kivostrell/desktop-runtime';
import type { PageState } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';

export interface KeptState {
  page: PageState;
  /** What the page was loaded from. */
  source: string;
}

const TYPING_PAUSE_MS = 1_000;
const MAX_TYPING_MS = 30_000;

/** Undefined for a page that has failed, and for a preview, whose code is another publisher's. */
export async function readKeptState(entry: AppViewEntry): Promise<KeptState | undefined> {
  const { page, source } = entry;
  if (source === undefined || entry.dataId !== entry.appId) return undefined;
  // Dismisses the dialogs that would keep the page from answering. A hung one never does.
  if (!(await page.readState())) return undefined;
  // What the user types while the page loads would be lost.
  const pause = page.run(callSource(untilTypingPauses, TYPING_PAUSE_MS));
  await withTimeout(pause, MAX_TYPING_MS, 'typing pause').catch(() => {});
  const state = await page.readState();
  return state && { page: state, source };
}

/** In another version of the page, the same state would do harm, so that gets the text alone. */
export function fitState({ page, source }: KeptState, newSource: string): PageState {
  if (source === newSource) return page;
  return { ...page, historyState: null, sessionStorage: [], isOfOlderPage: true };
}

/** Runs in the page. */
function untilTypingPauses(pauseMs: number): Promise<void> | undefined {
  if (!document.hasFocus() || !document.activeElement?.matches(':read-write')) return undefined;
  const { promise, resolve } = Promise.withResolvers<void>();
  let timer = setTimeout(resolve, pauseMs);
  const restart = () => {
    clearTimeout(timer);
    timer = setTimeout(resolve, pauseMs);
  };
  addEventListener('keydown', restart, { capture: true, passive: true });
  return promise;
}
