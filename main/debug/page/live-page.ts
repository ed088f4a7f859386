// An app's page as one debug request sees it. Nothing here waits for a page without a time limit.
import { callSource } from '@kivostrell/desktop-runtime';
import type {
  DebugHooks,
  ElementSummary,
  NetworkEntry,
} from '../../../contracts/debug/page-records.ts';
import type { SettleOptions } from '../../../contracts/debug/settle.ts';
import type { AppViewEntry } from '../../app-views/view-entry.ts';
import { BrowserCdpSession } from '../../page-debugger/cdp-session.ts';
import { captureBrowserScreenshot } from '../../page-debugger/screenshot.ts';
import { redactPageValue } from '../redact.ts';
import type { RefStore, StoredEnvelope } from '../ref-store.ts';
import {
  hasContent,
  isShown,
  listRequests,
  nameElement,
  readOverview,
  summarizeMatches,
  waitUntilSettled,
} from './readers.ts';

export const READ_TIMEOUT_MS = 5_000;
const PING_TIMEOUT_MS = 1_000;

export class PageTimeout extends Error {}

/** Rejects with a `PageTimeout`. */
export async function within<T>(timeoutMs: number, work: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(
      () => reject(new PageTimeout(`The page did not answer within ${timeoutMs} ms`)),
      timeoutMs,
    );
  });
  return Promise.race([work, timeout]).finally(() => clearTimeout(timer));
}

export async function withLivePage<T>(
  entry: AppViewEntry,
  work: (live: LivePage) => Promise<T>,
): Promise<T> {
  const live = new LivePage(entry);
  // A hidden view has no size and no frames.
  const unpark = entry.view.park({ isInteractive: true });
  try {
    await within(READ_TIMEOUT_MS, live.session.attach());
    return await work(live);
  } finally {
    live.session.detach();
    unpark();
  }
}

export class LivePage {
  readonly entry: AppViewEntry;
  readonly session: BrowserCdpSession;

  constructor(entry: AppViewEntry) {
    this.entry = entry;
    // Enabling a domain would wait for a page that hangs.
    this.session = new BrowserCdpSession(entry.page, { domains: [], timeoutMs: 120_000 });
  }

  /** The value is not redacted: pass what is reported through `redact`. */
  run<T>(script: string, timeoutMs = READ_TIMEOUT_MS): Promise<T> {
    return within(timeoutMs, this.entry.page.run<T>(script));
  }

  redact<T>(value: T): T {
    return redactPageValue(this.entry.appId, value);
  }

  readHook<Name extends keyof DebugHooks>(name: Name): Promise<ReturnType<DebugHooks[Name]>> {
    return this.run(
      `if (!window.${name}) throw new Error("The view does not show the app's page"); ${name}()`,
    );
  }

  query(selector: string, limit: number): Promise<{ count: number; elements: ElementSummary[] }> {
    return this.run(
      `(${summarizeMatches})(${JSON.stringify(selector)}, ${limit}, ${nameElement}, ${isShown})`,
    );
  }

  readOverview(): Promise<ReturnType<typeof readOverview>> {
    return this.run(callSource(readOverview));
  }

  hasContent(): Promise<boolean> {
    return this.run(`(${hasContent})(${isShown})`);
  }

  listRequests(): Promise<NetworkEntry[]> {
    return this.run(callSource(listRequests));
  }

  settle(options: SettleOptions): Promise<boolean> {
    return this.run(
      callSource(waitUntilSettled, options),
      options.overallTimeoutMs + PING_TIMEOUT_MS,
    );
  }

  isResponding(timeoutMs = PING_TIMEOUT_MS): Promise<boolean> {
    return this.run('0', timeoutMs).then(
      () => true,
      (error) => !(error instanceof PageTimeout),
    );
  }

  /** Ends an endless loop. Call it only for a hang that the request itself has caused. */
  async interrupt(): Promise<void> {
    if (await this.isResponding()) return;
    const stopped = this.session.send('Runtime.terminateExecution');
    await within(PING_TIMEOUT_MS, stopped).catch(() => {});
  }

  async screenshot(store: RefStore): Promise<StoredEnvelope> {
    const capture = captureBrowserScreenshot(this.entry.page, { format: 'jpeg', domains: [] });
    const { mimeType, dataBase64 } = await within(READ_TIMEOUT_MS, capture);
    return store.storeScreenshot(`data:${mimeType};base64,${dataBase64}`);
  }

  /** Stores what was asked for and could be read, and returns its ref id. */
  async storeArtifacts(
    store: RefStore,
    wanted: { timeline: unknown; requests: unknown; screenshot?: StoredEnvelope | undefined },
  ): Promise<string | undefined> {
    if (!wanted.timeline && !wanted.requests && !wanted.screenshot) return undefined;
    const [timeline, requests] = await Promise.all([
      wanted.timeline ? this.readHook('__kivostrell_timeline').catch(() => undefined) : undefined,
      wanted.requests ? this.listRequests().catch(() => undefined) : undefined,
    ]);
    const artifacts = {
      ...this.redact({ timeline, requests }),
      screenshot: wanted.screenshot?.ref.id,
    };
    return store.store(artifacts, 'artifacts').ref.id;
  }
}
