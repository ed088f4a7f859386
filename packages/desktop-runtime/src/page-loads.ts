import { toOwnAddress, toWebAddress } from './addresses.ts';
import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { Notice } from './compositor/commands.ts';
import type { PageEvents, Scheme } from './interface.ts';
import type { Listeners } from './listeners.ts';
import { DROPPED_CONNECTION, type PageRequests } from './page-requests.ts';
import { withoutEntrySecret } from './server/local-server.ts';

interface History {
  currentIndex: number;
  entries: { id: number; url: string }[];
}

const MAX_ATTEMPTS = 5;

/** Tracks a page's URL, history and load state. */
export class PageLoads {
  url = '';
  isLoading = false;
  isCrashed = false;
  #history: History = { currentIndex: 0, entries: [] };
  #page: Listeners<PageEvents>;
  #requests: PageRequests;
  #schemes: readonly Scheme[];
  #load: PromiseWithResolvers<void> | undefined;
  /** Until this navigation commits, load events belong to the previous document. */
  #awaitedLoader: string | undefined;
  #document = { loaderId: '', hasLoaded: false };
  /** The document that the pending load is to replace. */
  #previousLoader = '';
  #hasFailed = false;
  /** Why the element last aborted a top load. The error page that follows does not say. */
  #abortReason = 'ERR_FAILED';
  /** `Page.navigate` is in flight; its response will report any failure. */
  #isNavigating = false;

  constructor(page: Listeners<PageEvents>, requests: PageRequests, schemes: readonly Scheme[]) {
    this.#page = page;
    this.#requests = requests;
    this.#schemes = schemes;
  }

  /** Settles with the load that the caller is about to begin. */
  expect(): Promise<void> {
    this.end('ERR_ABORTED');
    this.#load = Promise.withResolvers<void>();
    this.#previousLoader = this.#document.loaderId;
    this.#hasFailed = false;
    this.isLoading = true;
    return this.#load.promise;
  }

  /** Rejects the pending load. */
  end(reason: string): void {
    this.isLoading = false;
    this.#awaitedLoader = undefined;
    this.#load?.reject(new Error(`LOAD_FAILED: ${reason}`));
    this.#load = undefined;
  }

  /** Starts the navigation for the pending load. */
  async begin(protocol: Promise<ProtocolSession>, url: string): Promise<void> {
    const load = this.#load;
    try {
      this.#awaitedLoader = 'unknown';
      const session = await protocol;
      if (load !== this.#load) return;
      this.#isNavigating = true;
      let answer: Params;
      let attempts = 0;
      do {
        answer = await session.send('Page.navigate', { url });
        if (load !== this.#load) return;
      } while (answer.errorText === `net::${DROPPED_CONNECTION}` && ++attempts < MAX_ATTEMPTS);
      const { errorText, loaderId, isDownload } = answer;
      this.#isNavigating = false;
      if (isDownload) this.end('the address is a download');
      else if (errorText) this.#fail(url, errorText);
      else if (!loaderId) {
        // A same-document navigation: nothing loads.
        this.url = this.#own(url);
        this.#finish();
      } else if (loaderId !== this.#document.loaderId) {
        this.#awaitedLoader = loaderId;
      } else {
        // The document's events were handled before this response.
        this.#awaitedLoader = undefined;
        if (this.#document.hasLoaded) this.#emitLoaded();
      }
    } catch (error) {
      if (load === this.#load) this.end((error as Error).message);
    }
  }

  /** A new element's own `about:blank` fires no load event. */
  finishInitialBlank(): void {
    this.url = 'about:blank';
    this.#emitLoaded();
  }

  /** A popup commits its first document before it reports any events. */
  async catchUp(protocol: ProtocolSession): Promise<void> {
    const { frame } = (await protocol.send('Page.getFrameTree')).frameTree;
    if (!this.url) this.#enter(protocol, frame);
  }

  /** The view element reports an aborted load. */
  handleAborted({ url, reason, isTopFrame }: Extract<Notice, { type: 'load-aborted' }>): void {
    if (!isTopFrame) {
      if (reason === DROPPED_CONNECTION) this.#requests.repeatFrames(url).catch(() => {});
      else this.#page.emit('load-failed', { url: this.#own(url), code: reason, isTopFrame });
      return;
    }
    this.#abortReason = reason;
    // While `Page.navigate` is in flight, its response reports the failure.
    const isExpected = this.#load && this.#requests.expectedAddress === url;
    if (isExpected && !this.#isNavigating) this.#fail(url, reason);
  }

  watch(protocol: ProtocolSession): void {
    // A new element restarts a navigation that was already under way.
    if (this.#awaitedLoader !== 'unknown') this.#awaitedLoader = undefined;
    const isTop = ({ frameId }: Params) => frameId === protocol.targetId;
    protocol.on('Inspector.targetCrashed', () => {
      this.isCrashed = true;
      this.end('the page has crashed');
    });
    protocol.on('Page.frameStartedNavigating', (event) => {
      if (!isTop(event)) return;
      this.isLoading = true;
      this.#abortReason = 'ERR_FAILED';
      this.#page.emit('load-started', { url: this.#own(event.url) });
    });
    protocol.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.#document = { loaderId: frame.loaderId, hasLoaded: false };
      if (this.#awaitedLoader === frame.loaderId) this.#awaitedLoader = undefined;
      this.#enter(protocol, frame);
    });
    protocol.on('Page.navigatedWithinDocument', (event) => {
      if (isTop(event)) this.#emitNavigated(event.url, true);
    });
    protocol.on('Page.domContentEventFired', () => {
      if (!this.#hasFailed) this.#page.emit('dom-ready', undefined);
    });
    const endLoad = () => {
      // Ignore the initial `about:blank` of a new view.
      const isEmptyStart =
        this.#load && this.url === 'about:blank' && this.#requests.expectedAddress !== this.url;
      this.#document.hasLoaded = true;
      if (this.#hasFailed || isEmptyStart || this.#awaitedLoader) return;
      this.#emitLoaded();
    };
    protocol.on('Page.loadEventFired', endLoad);
    // Also fires when a navigation was blocked.
    protocol.on('Page.frameStoppedLoading', (event) => {
      if (!isTop(event)) return;
      const { loaderId, hasLoaded } = this.#document;
      if (!this.#load) this.isLoading = false;
      // A document that starts a download while it loads, or is kept from leaving, has no load event.
      else if (loaderId !== this.#previousLoader && !hasLoaded) endLoad();
      // The history includes the new entry only from now on.
      this.#readHistory(protocol).then(
        () => this.#page.emit('load-stopped', undefined),
        () => {},
      );
    });
  }

  #enter(protocol: ProtocolSession, { url, urlFragment = '', unreachableUrl }: Params): void {
    this.isCrashed = false;
    if (unreachableUrl) {
      // This may still be the error page of the previous load.
      if (!this.#isNavigating) this.#fail(unreachableUrl, this.#abortReason);
    } else if (url.startsWith('blob:') && !this.#requests.allows(url)) {
      // A blob URL makes no request, so the navigation could not be blocked earlier.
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

  /** A load that the program asked for has not finished yet. */
  get isExpected(): boolean {
    return this.#load !== undefined;
  }

  get canGoBack(): boolean {
    const { currentIndex, entries } = this.#history;
    // The blank page that a view starts with is nothing to go back to.
    return currentIndex > (entries[0]?.url === 'about:blank' ? 1 : 0);
  }

  get canGoForward(): boolean {
    return this.#history.currentIndex < this.#history.entries.length - 1;
  }

  /** Moves this many entries forward in the history, or back if negative. */
  async step(protocol: ProtocolSession, count: number): Promise<void> {
    const { currentIndex, entries } = await this.#readHistory(protocol);
    const entryId = entries[currentIndex + count]?.id;
    if (entryId !== undefined) await protocol.send('Page.navigateToHistoryEntry', { entryId });
  }

  #emitLoaded(): void {
    this.#finish();
    this.#page.emit('loaded', { url: this.url });
  }

  #finish(): void {
    this.isLoading = false;
    this.#awaitedLoader = undefined;
    this.#load?.resolve();
    this.#load = undefined;
  }

  #fail(address: string, reason: string): void {
    if (this.#hasFailed) return;
    const url = this.#own(address);
    const code = reason.replace('net::', '');
    // An aborted load brings no error page: the previous document stays, and may fail later.
    this.#hasFailed = code !== 'ERR_ABORTED';
    this.end(`${code} at ${url}`);
    this.#page.emit('load-failed', { url, code, isTopFrame: true });
  }

  #own(address: string): string {
    return toOwnAddress(withoutEntrySecret(address), this.#schemes);
  }
}
