// The tabs of a browser-style app. Every URL here is redacted, so it must never be navigated to.
import type { BrowserNetworkRiskSignal, BrowserNetworkRiskState } from './network-risk.ts';

export interface BrowserWebBridgeTabInfo {
  tabHandle: string;
  /** Rises whenever the page or its place changes. */
  tabGeneration: number;
  url: string;
  title: string;
  isActive: boolean;
  isLoading: boolean;
  canBack: boolean;
  canForward: boolean;
  networkRisk: BrowserNetworkRiskState;
}

export interface BrowserWebBridgeNavigationLifecycle {
  status: 'started' | 'finished' | 'failed' | 'stopped' | 'timeout' | 'loadURL-error' | 'rejected';
  started: boolean;
  targetUrl: string;
  finalUrl: string;
  title: string;
  loading: boolean;
  tabGeneration: number;
  error?: string;
  errorCode?: number;
}

export interface BrowserWebBridgeNewTabResult {
  tab: BrowserWebBridgeTabInfo;
  /** Only for a tab that was given a URL. */
  lifecycleResult?: BrowserWebBridgeNavigationLifecycle;
}

/** While a tab has a problem its view is hidden, and the app's own page explains. */
export type TabProblem =
  | { kind: 'fail'; url: string; errorCode: number; errorDesc: string }
  | { kind: 'renderer-gone'; reason: string; exitCode: number }
  | { kind: 'unresponsive' };

/** What a page wants to do though the user has clicked nothing. The app's page asks the user. */
export type PageWish = 'download' | 'tab';

interface PopupFacts {
  popupId: string;
  popupPageId: number;
  popupUrl: string;
}

export type TabChange =
  | TabProblem
  | { kind: 'tab-created'; url: string; title: string; active: true }
  | { kind: 'tab-activated' | 'tab-closed' | 'responsive' }
  /** A new question for the user, or the end of one: see `listTabs`. */
  | { kind: 'attention' }
  | { kind: 'load' | 'navigate' | 'dom-ready'; url: string }
  | { kind: 'finish'; url: string; title: string; canBack: boolean; canForward: boolean }
  | { kind: 'title'; title: string }
  | { kind: 'network-risk'; riskState: BrowserNetworkRiskState; signal?: BrowserNetworkRiskSignal }
  | ({ kind: 'popup-created'; openedAt: string } & PopupFacts)
  | ({ kind: 'popup-navigated' } & PopupFacts)
  | ({ kind: 'popup-failed'; errorCode: number; errorDesc: string } & PopupFacts)
  | ({ kind: 'popup-closed'; openedAt: string; closedAt: string; reason?: string } & PopupFacts)
  | {
      kind: 'download';
      downloadId: string;
      fileName: string;
      state: 'running' | 'completed' | 'cancelled' | 'failed';
      receivedBytes: number;
      /** 0 when the site does not say. */
      totalBytes: number;
    }
  /** The user pressed a browser shortcut, in a tab or in the app's own page. */
  | { kind: 'shortcut'; command: string };

export type BrowserTabEvent = { appId: string; tabId: string; tabGeneration: number } & TabChange;
