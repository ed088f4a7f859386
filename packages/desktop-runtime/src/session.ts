import type { Params } from './browser/protocol.ts';
import type {
  Cookie,
  Cookies,
  Download,
  PermissionRequest,
  RequestFilter,
  SchemeHandler,
  Session,
} from './interface.ts';
import type { DesktopPage } from './page.ts';
import { resolveProxy } from './proxy.ts';

type DownloadHandler = (download: Download) => string | undefined | Promise<string | undefined>;
type PermissionHandler = (ask: PermissionRequest) => boolean | Promise<boolean>;

export interface SessionHost {
  /** The browser's default user agent. */
  userAgent: string;
  /** The same, with the headless marker if there is one. */
  builtInUserAgent: string;
  /** The cookies that authenticate a partition to the local server. */
  authCookies(partition: string): Params[];
  /** Cookie and storage commands need a page, so a session without one creates it. */
  createHiddenPage(options: { session: Session }): DesktopPage;
}

/** What pages of one partition share. */
export class PartitionSession implements Session {
  readonly partition: string;
  readonly pages = new Set<DesktopPage>();
  readonly resolveProxy = resolveProxy;
  userAgentOverride: { userAgent: string; acceptLanguage?: string } | undefined;
  requestFilter: RequestFilter | undefined;
  #host: SessionHost;
  #userAgent: string | undefined;
  #schemeHandlers = new Map<string, SchemeHandler>();
  #decidePermission: PermissionHandler | undefined;
  #placeDownload: DownloadHandler | undefined;

  constructor(partition: string, host: SessionHost) {
    this.partition = partition;
    this.#host = host;
  }

  handleScheme(scheme: string, handler: SchemeHandler): void {
    this.#schemeHandlers.set(scheme, handler);
  }

  answer(request: Request): Response | Promise<Response> {
    const handler = this.#schemeHandlers.get(new URL(request.url).protocol.slice(0, -1));
    return handler?.(request, this) ?? new Response('Not found', { status: 404 });
  }

  handlePermissions(handler: PermissionHandler): void {
    this.#decidePermission = handler;
  }

  async decidePermission(ask: PermissionRequest): Promise<boolean> {
    // The download handler decides once the download begins.
    if (ask.permission === 'download') return this.#placeDownload !== undefined;
    // An origin's private files are web storage like IndexedDB. No browser asks about them.
    if (ask.permission === 'filesystem') return true;
    try {
      return (await this.#decidePermission?.(ask)) ?? false;
    } catch (error) {
      console.error('[desktop-runtime] a permission could not be decided:', error);
      return false;
    }
  }

  filterRequests(allows: RequestFilter): void {
    this.requestFilter = allows;
  }

  handleDownloads(handler: DownloadHandler): void {
    this.#placeDownload = handler;
  }

  async placeDownload(download: Download): Promise<string | undefined> {
    try {
      return await this.#placeDownload?.(download);
    } catch (error) {
      console.error('[desktop-runtime] a download could not be placed:', error);
      return undefined;
    }
  }

  get userAgent(): string {
    return this.#userAgent ?? this.#host.userAgent;
  }

  setUserAgent(userAgent: string, acceptLanguages?: string): void {
    this.#userAgent = userAgent;
    this.userAgentOverride = {
      // Any override turns client hints off, so the browser's own value is left alone.
      userAgent: userAgent === this.#host.builtInUserAgent ? '' : userAgent,
      acceptLanguage: acceptLanguages?.replace(/;q=[\d.]+/g, ''),
    };
    for (const page of this.pages) page.applyUserAgent();
  }

  readonly cookies: Cookies = {
    get: async (url) => {
      const { cookies } = url
        ? await this.#send('Network.getCookies', { urls: [url] })
        : await this.#send('Network.getAllCookies');
      const own = this.#host.authCookies(this.partition);
      return cookies
        .filter(
          ({ name, value }: Params) => !own.some((one) => one.name === name && one.value === value),
        )
        .map(readCookie);
    },
    set: async ({ isSecure, isHttpOnly, sameSite, ...cookie }) => {
      const { success } = await this.#send('Network.setCookie', {
        ...cookie,
        secure: isSecure,
        httpOnly: isHttpOnly,
        sameSite: sameSite && sameSite[0]?.toUpperCase() + sameSite.slice(1),
      });
      if (!success) throw new Error(`COOKIE_REFUSED: ${cookie.name} of ${cookie.domain}`);
    },
    remove: async (name, url) => {
      await this.#send('Network.deleteCookies', { name, url });
    },
  };

  async clearData(): Promise<void> {
    await this.#send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' });
    await this.#send('Network.clearBrowserCookies');
    await this.restoreAuthCookies();
  }

  /** Without the auth cookies, the local server would refuse the open pages. */
  async restoreAuthCookies(): Promise<void> {
    for (const cookie of this.#host.authCookies(this.partition)) {
      await this.#send('Network.setCookie', cookie);
    }
  }

  async #send(method: string, params?: Params): Promise<Params> {
    const [page] = this.pages;
    if (page) return page.command(method, params);
    const hidden = this.#host.createHiddenPage({ session: this });
    try {
      return await hidden.command(method, params);
    } finally {
      hidden.destroy();
    }
  }
}

function readCookie(cookie: Params): Cookie {
  return {
    name: cookie.name,
    value: cookie.value,
    domain: cookie.domain,
    path: cookie.path,
    isSecure: cookie.secure,
    isHttpOnly: cookie.httpOnly,
    sameSite: cookie.sameSite?.toLowerCase(),
    expires: cookie.expires > 0 ? cookie.expires : undefined,
  };
}
