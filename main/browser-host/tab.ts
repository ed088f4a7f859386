// One tab: its view, its state, and the events that its page causes.
import { randomUUID } from 'node:crypto';
import type {
  NavigationDecision,
  Page,
  Rectangle,
  Remove,
  View,
} from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import type {
  BrowserNetworkRiskSignal,
  BrowserNetworkRiskState,
} from '../../contracts/browser/network-risk.ts';
import type {
  BrowserWebBridgeNavigationLifecycle,
  TabChange,
  TabProblem,
} from '../../contracts/browser/tabs.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { PAGE_TIMEOUT_MS } from '../app-views/timeouts.ts';
import {
  classifyBrowserNetworkRisk,
  clearBrowserNetworkRiskState,
  createClearBrowserNetworkRiskState,
  nextBrowserNetworkRiskState,
} from './network-risk.ts';
import { PageWishes } from './page-wishes.ts';
import type { SignInPopup } from './popup.ts';
import { redactBrowserUrlForOutput } from './redact-url.ts';
import { findNavigationRefusal } from './url-rules.ts';
import { describeProblem } from './web-page.ts';

const NAVIGATION_SETTLE_TIMEOUT_MS = 15_000;
const HANG_TIMEOUT_MS = Math.min(10_000, PAGE_TIMEOUT_MS);
const CRASH_TIMEOUT_MS = 15_000;
/** The user has stopped typing after this long without a key. */
export const TYPING_PAUSE_MS = 2000;

type Outcome = Pick<BrowserWebBridgeNavigationLifecycle, 'status' | 'started' | 'error'>;

/** Decides where a page may go, and what it may send, after the agent has acted in it. */
export interface AgentGuard {
  navigation: NavigationDecision;
  submission: NavigationDecision;
}

export interface TabOwner {
  report(tab: BrowserTab, change: TabChange): void;
  closeTab(tab: BrowserTab): void;
  layOut(): void;
}

export class BrowserTab {
  readonly id = `tab_${randomUUID()}`;
  readonly view: View;
  readonly page: Page;
  readonly popups = new Set<SignInPopup>();
  generation = 0;
  networkRisk = createClearBrowserNetworkRiskState();
  problem: TabProblem | undefined;
  /** The last usable place that the app's page reported, in its own CSS pixels. */
  bounds: Rectangle | undefined;
  /** The tab whose page asked for this one. */
  opener: BrowserTab | undefined;
  /** Who has acted last in the page. */
  lastActor: 'user' | 'agent' | undefined;
  agentGuard: AgentGuard | undefined;
  /** How many documents the tab has shown. */
  documentCount = 0;
  /** When the user last typed in the present page, by `performance.now()`. */
  typedAt: number | undefined;
  /** The agent waits for the user to leave this tab to it. */
  isAwaited = false;
  readonly wishes = new PageWishes(() => this.report({ kind: 'attention' }));
  readonly #owner: TabOwner;
  #stopHangWatch: Remove | undefined;

  constructor(view: View, owner: TabOwner) {
    this.view = view;
    this.page = view.page;
    this.#owner = owner;
    this.#watchLoads();
    this.#watchHealth();
    this.#watchResponses();
  }

  get isBlank(): boolean {
    return this.page.url === '' || this.page.url === 'about:blank';
  }

  /** Redacted. After a failed load it is the address that failed. */
  get url(): string {
    if (this.problem?.kind === 'fail') return this.problem.url;
    return this.isBlank ? 'about:blank' : redactBrowserUrlForOutput(this.page.url);
  }

  get isUserTyping(): boolean {
    return this.typedAt !== undefined && performance.now() - this.typedAt < TYPING_PAUSE_MS;
  }

  /** `page` is the tab's own or that of a popup. */
  watchInput(page: Page): void {
    page.on('pointer-down', () => this.noteAction('user'));
    page.on('key', () => {
      this.typedAt = performance.now();
      this.noteAction('user');
    });
  }

  noteAction(actor: 'user' | 'agent'): void {
    this.lastActor = actor;
    this.page.decideSubmissions(actor === 'agent' ? this.agentGuard?.submission : undefined);
    this.wishes.noteAction();
  }

  /** Settles as soon as loading begins; how it ends is told by events. Never rejects. */
  async navigate(url: string): Promise<BrowserWebBridgeNavigationLifecycle> {
    this.wishes.noteAction();
    const error = findNavigationRefusal(url);
    const outcome: Outcome = error
      ? { status: 'rejected', started: false, error }
      : await this.#startLoading(url);
    const { isDestroyed, title, isLoading } = this.page;
    return {
      ...outcome,
      targetUrl: redactBrowserUrlForOutput(url),
      finalUrl: isDestroyed ? '' : this.url,
      title: isDestroyed ? '' : title,
      loading: isLoading,
      tabGeneration: this.generation,
    };
  }

  async reload(ignoreCache = false): Promise<void> {
    this.wishes.noteAction();
    await this.#endHungProcess();
    // A failure is reported as an event.
    this.page.reload({ ignoreCache }).catch(() => {});
  }

  async go(direction: 'back' | 'forward'): Promise<void> {
    this.wishes.noteAction();
    await this.#endHungProcess();
    if (direction === 'forward') this.page.goForward();
    else if (this.page.canGoBack) this.page.goBack();
  }

  report(change: TabChange): void {
    this.#owner.report(this, change);
  }

  reportPage(): void {
    this.report(this.#finish());
  }

  close(): void {
    this.#owner.closeTab(this);
  }

  async #startLoading(url: string): Promise<Outcome> {
    await this.#endHungProcess();
    const settled = Promise.withResolvers<Outcome>();
    const off = this.page.on('load-started', () =>
      settled.resolve({ status: 'started', started: true }),
    );
    this.page.load(url).then(
      () => settled.resolve({ status: 'finished', started: true }),
      (failure) => {
        // The message ends with the address, which is not redacted.
        const [error] = messageOf(failure).split(' at ');
        settled.resolve({ status: 'loadURL-error', started: false, error });
      },
    );
    return withTimeout(settled.promise, NAVIGATION_SETTLE_TIMEOUT_MS, 'navigation')
      .catch((): Outcome => ({ status: 'timeout', started: this.page.isLoading }))
      .finally(off);
  }

  /** A hung process would never take the next document. */
  async #endHungProcess(): Promise<void> {
    if (this.problem?.kind !== 'unresponsive') return;
    const crashed = new Promise((resolve) => this.page.once('crashed', resolve));
    await this.page.crash();
    await withTimeout(crashed, CRASH_TIMEOUT_MS, 'crash').catch(() => {});
  }

  #watchLoads(): void {
    const { page } = this;
    page.on('load-started', () => {
      this.generation++;
      this.#setNetworkRisk(clearBrowserNetworkRiskState(this.networkRisk));
      this.report({ kind: 'load', url: this.url });
    });
    page.on('navigated', ({ isSamePage }) => {
      if (!isSamePage) {
        this.documentCount++;
        this.wishes.end();
        this.typedAt = undefined;
      }
      this.problem = undefined;
      this.#advance({ kind: 'navigate', url: this.url });
      this.#owner.layOut();
    });
    page.on('dom-ready', () => this.#advance({ kind: 'dom-ready', url: this.url }));
    page.on('loaded', () => this.#advance(this.#finish()));
    page.on('load-stopped', () => {
      // The load that stopped may have made way for another.
      if (!page.isLoading) this.reportPage();
    });
    page.on('title-changed', (title) => this.report({ kind: 'title', title }));
    page.on('load-failed', (failure) => {
      const facts = describeProblem(failure);
      const url = redactBrowserUrlForOutput(failure.url);
      if (facts) this.#setProblem({ kind: 'fail', url, ...facts });
    });
  }

  #watchHealth(): void {
    const { page } = this;
    // The browser holds our pings back while it waits for a site, and that is no hang.
    page.on('load-started', () => this.#stopHangWatch?.());
    for (const event of ['navigated', 'load-stopped'] as const) {
      page.on(event, () => {
        this.#stopHangWatch?.();
        this.#stopHangWatch = page.watchForHangs(HANG_TIMEOUT_MS);
      });
    }
    page.on('crashed', (facts) => this.#setProblem({ kind: 'renderer-gone', ...facts }));
    page.on('unresponsive', () => this.#setProblem({ kind: 'unresponsive' }));
    page.on('responsive', () => {
      this.problem = undefined;
      this.report({ kind: 'responsive' });
      this.#owner.layOut();
    });
  }

  #watchResponses(): void {
    this.page.on('response', (response) => {
      const found = classifyBrowserNetworkRisk(response);
      if (!found) return;
      const signal = { ...found, activeTabUrl: this.url };
      this.#setNetworkRisk(nextBrowserNetworkRiskState(signal, this.networkRisk), signal);
    });
  }

  #setNetworkRisk(riskState: BrowserNetworkRiskState, signal?: BrowserNetworkRiskSignal): void {
    if (riskState === this.networkRisk) return;
    this.networkRisk = riskState;
    this.report({ kind: 'network-risk', riskState, signal });
  }

  #setProblem(problem: TabProblem): void {
    console.warn(`[browser-tab-bridge][lifecycle] ${this.id}`, JSON.stringify(problem));
    this.problem = problem;
    this.#advance(problem);
    this.#owner.layOut();
  }

  #advance(change: TabChange): void {
    this.generation++;
    this.report(change);
  }

  #finish(): TabChange {
    const { title, canGoBack: canBack, canGoForward: canForward } = this.page;
    return { kind: 'finish', url: this.url, title, canBack, canForward };
  }
}
