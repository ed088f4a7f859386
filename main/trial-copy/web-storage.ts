// Copies the web storage of an app's own page to the first page of its trial copy.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../contracts/message-of.ts';
import { appAddress, isAddressOfApp } from '../app-content/address.ts';
import { BLANK_PAGE } from '../app-content/app-content.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { getDesktop } from '../core/desktop.ts';
import {
  decodeValue,
  encodeValue,
  fillWebStorage,
  readWebStorage,
  type WebStorage,
} from './page-storage.ts';

/** More would take longer to copy than a test may take; what exceeds it is left out. */
const MAX_CHARS = 64_000_000;
const TIMEOUT_MS = 20_000;
const LIVE_PAGE_TIMEOUT_MS = 1_500;

/** For `TrialCopyData.fillWebStorage`. An app that is new and not open has nothing to copy. */
export function copyWebStorage(appId: string, isNewApp: boolean) {
  const livePage = findLivePage(appId);
  if (!livePage && isNewApp) return undefined;
  const reading = (livePage ? readLivePage(appId, livePage) : readClosedApp(appId)).catch(
    (error) => {
      console.warn(`[trial-copy] the web storage of ${appId} was not copied:`, messageOf(error));
      return undefined;
    },
  );
  return async (page: Page): Promise<void> => {
    // To read a closed app takes a page too, which starts at the same time.
    if (livePage && isEmpty(await reading)) return;
    await page.load(appAddress(appId, BLANK_PAGE));
    const storage = await reading;
    if (storage && !isEmpty(storage))
      await page.run(`(${fillWebStorage})(${decodeValue}, ${JSON.stringify(storage)})`);
  };
}

const isEmpty = (storage: WebStorage | undefined) =>
  !storage || storage.local.length + storage.cookies.length + storage.databases.length === 0;

function findLivePage(appId: string): Page | undefined {
  const page = getAppViewManager()?.getViewEntry(appId)?.page;
  return page && !page.isLoading && isAddressOfApp(appId, page.url) ? page : undefined;
}

const read = (page: Page) =>
  page.run<WebStorage>(`(${readWebStorage})(${encodeValue}, ${MAX_CHARS})`);

/** The page may hang, or reload at this moment. */
const readLivePage = (appId: string, page: Page): Promise<WebStorage> =>
  withTimeout(read(page), LIVE_PAGE_TIMEOUT_MS, 'no answer').catch(() => readClosedApp(appId));

async function readClosedApp(appId: string): Promise<WebStorage> {
  const session = getAppViewManager()?.loader.sessionOf(appId);
  const page = getDesktop().createHiddenPage({ session });
  try {
    const reading = page.load(appAddress(appId, BLANK_PAGE)).then(() => read(page));
    return await withTimeout(reading, TIMEOUT_MS, 'no answer');
  } finally {
    page.destroy();
  }
}
