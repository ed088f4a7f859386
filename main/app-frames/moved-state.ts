// What the user has typed into an app moves with it between its view and its frame. Their pages have
// different addresses.
import { toWebAddress } from '@kivostrell/desktop-runtime';
import type { PageState } from '@kivostrell/desktop-runtime/interface';
import { appAddress } from '../app-content/address.ts';
import { APP_CONTENT_SCHEMES } from '../app-content/schemes.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { fitState, type KeptState, readPageSource } from '../app-views/loading/kept-state.ts';

const routeOf = (url: string) => /[?#].*/s.exec(url)?.[0] ?? '';

/** Only the app's entry page has a bridge to report its state with. */
export function toKeptState(appId: string, page: PageState, source: string): KeptState {
  const address = appAddress(appId) + routeOf(page.url);
  return { page: { ...page, url: toWebAddress(address, APP_CONTENT_SCHEMES) }, address, source };
}

/** For the app's frame at this address. */
export async function findKeptState(appId: string, url: string): Promise<PageState | undefined> {
  const kept = getAppViewManager()?.loader.keptStates.get(appId);
  if (!kept) return undefined;
  const state = fitState(kept, await readPageSource(appId));
  // Without the caret: a frame that takes the keyboard takes it from the shell.
  const fields = state.fields.map((field) => ({ ...field, caret: undefined }));
  return { ...state, url: url + routeOf(kept.address), fields, focused: undefined };
}
