// What the user has typed into an app, from one load of its page to the next.
import { existsSync } from 'node:fs';
import { callSource } from '@kivostrell/desktop-runtime';
import type { PageState } from '@kivostrell/desktop-runtime/interface';
import { stampAuthoredFiles } from '../../app-branch/hash.ts';
import { isAddressOfApp, parseContentAddress } from '../../app-content/address.ts';
import { findLoadedPage } from '../../app-content/loaded-pages.ts';
import { resolveServedFolder } from '../../app-content/served-folder.ts';
import { resolveInside } from '../../app-home/app-paths.ts';
import { withTimeout } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';

export interface KeptState {
  page: PageState;
  address: string;
  /** What the page was loaded from. */
  source: string;
}

/** Identifies what the app's page is loaded from now. */
export const readPageSource = async (appId: string): Promise<string> =>
  (await stampAuthoredFiles(resolveServedFolder(appId))) + (findLoadedPage(appId) ?? '');

const TYPING_PAUSE_MS = 1_000;
const MAX_TYPING_MS = 30_000;

/** Undefined for a page that has failed, and for a preview, whose code is another publisher's. */
export async function readKeptState(entry: AppViewEntry): Promise<KeptState | undefined> {
  const { page, source } = entry;
  if (source === undefined || entry.dataId !== entry.appId) return undefined;
  const state = await page.readState();
  return state && { page: state, address: page.url, source };
}

/** For a load that can wait: the user would see nothing of what is typed while the page loads. */
export async function readStateInPause(entry: AppViewEntry): Promise<KeptState | undefined> {
  // Also dismisses the dialogs that would keep the page from answering. A hung one never does.
  if (!(await readKeptState(entry))) return undefined;
  const pause = entry.page.run(callSource(untilTypingPauses, TYPING_PAUSE_MS));
  await withTimeout(pause, MAX_TYPING_MS, 'typing pause').catch(() => {});
  await entry.page.holdKeys();
  return readKeptState(entry);
}

/** The page of the app that the user was on, if the app still has it. */
export function findKeptPage(appId: string, { address }: KeptState): string | undefined {
  if (!isAddressOfApp(appId, address)) return undefined;
  const path = parseContentAddress(address)?.path.join('/') ?? '';
  const file = resolveInside(resolveServedFolder(appId), path);
  return file && existsSync(file) ? address.replace(/[?#].*/, '') : undefined;
}

/** In another version of the page, the same state would do harm, so that gets the text alone. */
export function fitState({ page, source }: KeptState, newSource: string): PageState {
  if (source === newSource) return page;
  return { ...page, historyState: null, sessionStorage: [], isOfOlderPage: true };
}

/** Runs in the page. */
function untilTypingPauses(pauseMs: number): Promise<void> | undefined {
  if (!document.hasFocus() || document.activeElement === document.body) return undefined;
  const { promise, resolve } = Promise.withResolvers<void>();
  let timer = setTimeout(resolve, pauseMs);
  const restart = () => {
    clearTimeout(timer);
    timer = setTimeout(resolve, pauseMs);
  };
  addEventListener('keydown', restart, { capture: true, passive: true });
  return promise;
}
