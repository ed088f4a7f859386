// The browser that a host gives the engine. The model gets a tool for each operation that exists.
// Errors start with an upper-case code. Page actions answer JSON text, with `ok: false` if refused.

export interface BrowserCookie {
  name: string;
  value: string;
  domain?: string;
  path?: string;
  httpOnly?: boolean;
  secure?: boolean;
  /** Seconds since the epoch. */
  expirationDate?: number;
}

export type BrowserCookieInput = BrowserCookie & { url: string };

export interface PendingDialog {
  id: string;
  type: 'alert' | 'confirm' | 'prompt';
  message: string;
  defaultValue?: string;
}

export interface DialogResponse {
  action: 'accept' | 'dismiss';
  promptText?: string;
}

export interface ScrollRequest {
  direction?: 'up' | 'down' | 'left' | 'right' | 'top' | 'bottom';
  pixels?: number;
}

export interface ExtractRequest {
  type: 'links' | 'text' | 'meta';
  mode?: 'visible' | 'full';
  query?: string;
  domain?: string;
  cursor?: string;
  budget?: { maxItems?: number; maxChars?: number };
}

/** A ref comes from the latest snapshot, and wins over a CSS selector. */
type Locator = { ref?: string; selector?: string };
type Action<Options> = (options: Options & { signal?: AbortSignal }) => Promise<string>;

export interface BrowserOperations {
  navigate(
    url: string,
    waitFor?: string,
  ): Promise<{ title: string; url: string; pending_dialog?: true }>;
  /** PNG in base64. */
  screenshot(options?: { selector?: string }): Promise<string>;
  readPage(options?: { selector?: string; format?: 'html' | 'text' }): Promise<string>;
  evaluate(code: string): Promise<string>;
  /** Rejects a script that does more than read the page, before it has done so. */
  readByScript(code: string): Promise<string>;
  snapshot(options?: { compact?: boolean }): Promise<{
    snapshot: string;
    refs: Record<string, { tag: string; text?: string; role?: string }>;
  }>;
  click: Action<Locator & { text?: string; doubleClick?: boolean; wait?: number }>;
  fill: Action<Locator & { value: string; clear?: boolean; pressEnter?: boolean }>;
  select: Action<{ selector: string; value?: string; text?: string; index?: number }>;
  scroll: Action<Locator & ScrollRequest>;
  wait: Action<{
    selector?: string;
    hidden?: boolean;
    text?: string;
    expression?: string;
    timeout?: number;
  }>;
  keyboard: Action<{ key?: string; modifiers?: string[]; text?: string; selector?: string }>;
  extractData: Action<ExtractRequest>;
  getImages(): Promise<{ src: string; alt: string; width: number; height: number }[]>;
  console: Action<{
    level?: 'all' | 'log' | 'warn' | 'error';
    clear?: boolean;
    expression?: string;
  }>;
  getCookies(filter?: { url?: string; name?: string }): Promise<BrowserCookie[]>;
  setCookie(cookie: BrowserCookieInput): Promise<void>;
  deleteCookie(cookie: { url: string; name: string }): Promise<void>;
  /** The oldest first. */
  getPendingDialogs(): Promise<PendingDialog[]>;
  respondToDialog(id: string, response: DialogResponse): Promise<void>;
  /** One command of the DevTools protocol. */
  cdp(method: string, params?: Record<string, unknown>): Promise<object>;
}

export type BrowserProvider = Partial<BrowserOperations> &
  Pick<BrowserOperations, 'navigate' | 'screenshot' | 'readPage' | 'evaluate'> & {
    version?: number;
    capabilities?: readonly string[];
  };
