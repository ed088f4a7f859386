import { toOwnAddress, toWebAddress } from './addresses.ts';
import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { PageEvents, Scheme } from './interface.ts';
import type { Listeners } from './listeners.ts';
import type { PageRequests } from './page-requests.ts';

interface History {
  currentIndex: number;
  entries: { id: number }[];
}

/** Where a page is, where it is going, and whether it has arrived. */
export class PageLoads {
  url = '';
  isLoading = false;
  isCrashed = false;
  #history: History = { currentIndex: 0, entries: [] };
  #page: Listeners<PageEvents>;
  #requests: PageRequests;
  #schemes: readonly Scheme[];
  #load: PromiseWithResolvers<void> | undefined;
  #hasFailed = false;
  /** The browser is asked to load; it will answer whether it can. */
  #isAsked = false;

  constructor(page: Listeners<PageEvents>, requests: PageRequests, schemes: readonly Scheme[]) {
    this.#page = page;
    this.#requests = requests;
    this.#schemes = schemes;
  }

  /** Settles with the load that the caller is about to begin. */
  expect(): Promise<void> {
    this.end('ERR_ABORTED');
    this.#load = Promise.withResolvers<void>();
    this.#hasFailed = false;
    this.isLoading = true;
    return this.#load.promise;
  }

  /** Breaks off what is expected. */
  end(reason: string): void {
    this.isLoading = false;
    this.#load?.reject(new Error(`LOAD_FAILED: ${reason}`));
    this.#load = undefined;
  }

  /** Asks the browser for what is expected. */
  async begin(protocol: Promise<ProtocolSession>, url: string): Promise<void> {
    const load = this.#load;
    try {
      const session = await protocol;
      this.#isAsked = true;
      const { errorText, loaderId, isDownload } = await session.send('Page.navigate', { url });
      if (load !== this.#load) return;
      this.#isAsked = false;
      if (isDownload) this.end('the address is a download');
      else if (errorText) this.#fail(url, errorText);
      else if (!loaderId) {
        // Only another place in the same document: nothing has to load.
        this.url = this.#own(url);
        this.#arrive();
      }
    } catch (error) {
      if (load === this.#load) this.end((error as Error).message);
    }
  }

  /** The element of the page reports that a load has broken off. */
  handleAborted(url: string, reason: string): void {
    // Where the browser was asked, its answer tells.
    const isExpected = this.#load && this.#requests.expectedAddress === url;
    if (isExpected && !this.#isAsked) this.#fail(url, reason);
  }

  watch(protocol: ProtocolSession): void {
    const isTop = ({ frameId }: Params) => frameId === protocol.targetId;
    protocol.on('Inspector.targetCrashed', () => {
      this.isCrashed = true;
      this.end('the page has crashed');
    });
    protocol.on('Page.frameStartedNavigating', (event) => {
      if (!isTop(event)) return;
      this.isLoading = true;
      this.#page.emit('load-started', { url: this.#own(event.url) });
    });
    protocol.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#enter(protocol, frame);
    });
    protocol.on('Page.navigatedWithinDocument', (event) => {
      if (isTop(event)) this.#emitNavigated(event.url, true);
    });
    protocol.on('Page.domContentEventFired', () => {
      if (!this.#hasFailed) this.#page.emit('dom-ready', undefined);
    });
    protocol.on('Page.loadEventFired', () => {
      // The empty page that a view begins with is not what was asked for.
      const isEmptyStart =
        this.#load && this.url === 'about:blank' && this.#requests.expectedAddress !== this.url;
      if (this.#hasFailed || isEmptyStart) return;
      this.#arrive();
      this.#page.emit('loaded', { url: this.url });
    });
    // Also comes where nothing was loaded: the page was not allowed to go there.
    protocol.on('Page.frameStoppedLoading', (event) => {
      if (!isTop(event)) return;
      if (!this.#load) this.isLoading = false;
      // Only now the browser counts the new place.
      this.#readHistory(protocol).catch(() => {});
    });
  }

  #enter(protocol: ProtocolSession, { url, urlFragment = '', unreachableUrl }: Params): void {
    this.isCrashed = false;
    if (unreachableUrl) {
      // Perhaps still the error page of the load before.
      if (!this.#isAsked) this.#fail(unreachableUrl, 'ERR_FAILED');
    } else if (url.startsWith('blob:') && !this.#requests.allows(url)) {
      // Needs no request, so nobody was asked before.
      protocol.post('Page.navigate', { url: toWebAddress(this.url, this.#schemes) });
    } else {
      this.#hasFailed = false;
      this.#emitNavigated(url + urlFragment, false);
    }
  }

  #emitNavigated(url: string, isSamePage: boolean): void {
    this.url = this.#own(url);
    this.#page.emit('navigated', { url: this.url, isSamePage });
  }

  async #readHistory(protocol: ProtocolSession): Promise<History> {
    this.#history = (await protocol.send('Page.getNavigationHistory')) as History;
    return this.#history;
  }

  get canGoBack(): boolean {
    return this.#history.currentIndex > 0;
  }

  get canGoForward(): boolean {
    return this.#history.currentIndex < this.#history.entries.length - 1;
  }

  /** Goes this many places forward, or back. */
  async step(protocol: ProtocolSession, count: number): Promise<void> {
    const { currentIndex, entries } = await this.#readHistory(protocol);
    const entryId = entries[currentIndex + count]?.id;
    if (entryId !== undefined) await protocol.send('Page.navigateToHistoryEntry', { entryId });
  }

  #arrive(): void {
    this.isLoading = false;
    this.#load?.resolve();
    this.#load = undefined;
  }

  #fail(address: string, reason: string): void {
    if (this.#hasFailed) return;
    this.#hasFailed = true;
    const url = this.#own(address);
    const code = reason.replace('net::', '');
    this.end(`${code} at ${url}`);
    this.#page.emit('load-failed', { url, code, isTopFrame: true });
  }

  #own(address: string): string {
    return toOwnAddress(address, this.#schemes);
  }
}
