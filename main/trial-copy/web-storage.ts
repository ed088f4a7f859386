// Copies the web storage of an app's own page to that of its trial copy.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../contracts/message-of.ts';
import { appAddress, isAddressOfApp } from '../app-content/address.ts';
import { BLANK_PAGE } from '../app-content/app-content.ts';
import type { HostElements } from '../app-content/app-page.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { getDesktop } from '../core/desktop.ts';
import {
  decodeValue,
  encodeValue,
  fillCaches,
  fillDatabases,
  fillFiles,
  fillStorage,
  readSmallStorage,
  readWebStorage,
  type WebStorage,
} from './page-storage.ts';

/** More would take longer to copy than a test may take. */
const MAX_CHARS = 64_000_000;
const TIMEOUT_MS = 20_000;
const LIVE_PAGE_TIMEOUT_MS = 1_500;

/** What a copy's next document begins with. */
export interface NextDocument {
  isBlank: boolean;
  elements?: HostElements;
}

/** Reads while the copy's view is being made. */
export class WebStorageCopy {
  readonly #reading: Promise<WebStorage | undefined>;
  #isFilled = false;
  /** The copy lacks something that the app's page has. Known once its first page has loaded. */
  isPartial = false;

  constructor(appId: string, isNewApp: boolean) {
    const reading = readStorageOf(appId, isNewApp).catch((error) => {
      console.warn(`[trial-copy] the web storage of ${appId} was not copied:`, messageOf(error));
      this.isPartial = true;
      return undefined;
    });
    this.#reading = reading.then((storage) => {
      if (storage?.isPartial) this.isPartial = true;
      return storage;
    });
  }

  /**
   * The first one fills the local storage and the cookies. It is blank if there is more, which takes
   * longer than the app's scripts would wait.
   */
  async nextDocument(): Promise<NextDocument> {
    if (this.#isFilled) return { isBlank: false };
    const storage = await this.#reading;
    const { databases = [], files = [], caches = [] } = storage ?? {};
    if (databases.length + files.length + caches.length > 0) return { isBlank: true };
    this.#isFilled = true;
    if (!storage) return { isBlank: false };
    const script = callSource(fillStorage, storage.local, storage.cookies);
    // Stored texts must not end the script.
    const safeScript = script.replace(/<(?=[/!]|script)/gi, '\\x3c');
    const elements = { first: `<script>${safeScript}</script>`, last: '' };
    return { isBlank: false, elements };
  }

  /** For the blank document. False if there was none. */
  async fillLargeStorage(page: Page): Promise<boolean> {
    if (this.#isFilled) return false;
    this.#isFilled = true;
    const storage = await this.#reading;
    if (!storage) return true;
    const { local, cookies, databases, files, caches } = storage;
    await page.run(callSource(fillStorage, local, cookies));
    await page.run(`(${fillDatabases})(${decodeValue}, ${JSON.stringify(databases)})`);
    await page.run(`(${fillFiles})(${decodeValue}, ${JSON.stringify(files)})`);
    await page.run(`(${fillCaches})(${decodeValue}, ${JSON.stringify(caches)})`);
    return true;
  }
}

async function readStorageOf(appId: string, isNewApp: boolean): Promise<WebStorage | undefined> {
  const page = getAppViewManager()?.getViewEntry(appId)?.page;
  if (page && !page.isLoading && isAddressOfApp(appId, page.url)) {
    // It may hang, or reload at this moment.
    const reading = page.run<WebStorage>(callSource(readSmallStorage));
    const storage = await withTimeout(reading, LIVE_PAGE_TIMEOUT_MS, 'no answer').catch(() => {});
    if (storage && !storage.isPartial) return storage;
  } else if (isNewApp) return undefined;
  return readInBlankPage(appId);
}

/** Databases may be large, and the user's page must not stutter while they are read. */
async function readInBlankPage(appId: string): Promise<WebStorage> {
  const session = getAppViewManager()?.loader.sessionOf(appId);
  const page = getDesktop().createHiddenPage({ session, removesServiceWorkers: true });
  const load = () => page.load(appAddress(appId, BLANK_PAGE));
  try {
    // The browser drops open connections while it sets up the copy's session.
    const reading = load()
      .catch(load)
      .then(() => read(page));
    return await withTimeout(reading, TIMEOUT_MS, 'no answer');
  } finally {
    page.destroy();
  }
}

const read = (page: Page) =>
  page.run<WebStorage>(`(${readWebStorage})(${readSmallStorage}, ${encodeValue}, ${MAX_CHARS})`);
