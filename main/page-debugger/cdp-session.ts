// One operation's use of a page's shared debugger: commands with a timeout, abort and one recovery.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../contracts/message-of.ts';
import { throwIfAborted, untilAborted } from './abort.ts';
import { acquireDebugger } from './attachment.ts';

const DEFAULT_TIMEOUT_MS = 10_000;
const DEFAULT_DOMAINS = ['Page', 'DOM', 'Accessibility'];
const ATTACH_ATTEMPTS = 3;
const RETRY_PAUSE_MS = 80;

export interface CdpSessionOptions {
  signal?: AbortSignal;
  /** For each command. */
  timeoutMs?: number;
  /** Enabled on attach. They stay enabled, because other users of the attachment may need them. */
  domains?: readonly string[];
  /** The page behind a new attachment may not be the one that the caller saw before. */
  onAttachRecovery?(reason: 'cdp-attach-retry' | 'cdp-command-reattach'): void;
}

export async function withCdpSession<T>(
  page: Page,
  options: CdpSessionOptions,
  work: (session: BrowserCdpSession) => Promise<T>,
): Promise<T> {
  const session = new BrowserCdpSession(page, options);
  try {
    await session.attach();
    return await work(session);
  } finally {
    session.detach();
  }
}

export const isTimeoutOrAbort = (error: unknown) =>
  /^(?:TIMEOUT|TOOL_ABORTED):/.test(messageOf(error));

/** Errors start with `CDP_ATTACH_FAILED`, `CDP_COMMAND_FAILED`, `TOOL_ABORTED` or `TIMEOUT`; a command's own error has no code. */
export class BrowserCdpSession {
  readonly #page: Page;
  readonly #options: CdpSessionOptions;
  /** Set while attached. */
  #release: (() => void) | undefined;
  #isClosed = false;

  constructor(page: Page, options: CdpSessionOptions = {}) {
    this.#page = page;
    this.#options = options;
  }

  get isAttached(): boolean {
    return this.#release !== undefined && !this.#page.isDestroyed;
  }

  async attach(): Promise<void> {
    const release = await this.#acquire();
    // Several commands may recover from the same drop at once.
    if (this.#release || this.#isClosed) return release();
    const stopListening = this.#page.debugger.once('detached', () => this.#endUse());
    this.#release = () => {
      stopListening();
      release();
    };
    const { domains = DEFAULT_DOMAINS, signal } = this.#options;
    await Promise.allSettled(domains.map((domain) => this.#sendOnce(`${domain}.enable`, {})));
    throwIfAborted(signal);
  }

  async send<T = unknown>(method: string, params: object = {}): Promise<T> {
    throwIfAborted(this.#options.signal);
    if (!this.isAttached) throw new Error('CDP_COMMAND_FAILED: debugger detached');
    try {
      return await this.#sendOnce<T>(method, params);
    } catch (error) {
      const hasDropped = !this.isAttached && !this.#isClosed && !this.#page.isDestroyed;
      if (isTimeoutOrAbort(error) || !hasDropped) throw error;
    }
    await sleep(RETRY_PAUSE_MS);
    if (!this.#isClosed) await this.attach();
    this.#options.onAttachRecovery?.('cdp-command-reattach');
    return this.#sendOnce<T>(method, params);
  }

  /** Ends the session for good. */
  detach(): void {
    this.#isClosed = true;
    this.#endUse();
  }

  #endUse(): void {
    const release = this.#release;
    this.#release = undefined;
    release?.();
  }

  async #acquire(): Promise<() => void> {
    for (let attempt = 1; ; attempt++) {
      throwIfAborted(this.#options.signal);
      if (this.#page.isDestroyed) throw new Error('CDP_ATTACH_FAILED: the web view is destroyed');
      try {
        const release = await acquireDebugger(this.#page);
        if (attempt > 1) this.#options.onAttachRecovery?.('cdp-attach-retry');
        return release;
      } catch (error) {
        const message = messageOf(error);
        if (message.startsWith('CDP_ATTACH_FAILED')) throw error;
        if (attempt === ATTACH_ATTEMPTS) throw new Error(`CDP_ATTACH_FAILED: ${message}`);
        await sleep(RETRY_PAUSE_MS * attempt);
      }
    }
  }

  #sendOnce<T>(method: string, params: object): Promise<T> {
    const { signal, timeoutMs = DEFAULT_TIMEOUT_MS } = this.#options;
    const reply = this.#page.debugger.send<T>(method, params);
    return untilAborted(
      withTimeout(reply, timeoutMs, `TIMEOUT: ${method} took more than ${timeoutMs} ms`),
      signal,
    );
  }
}
