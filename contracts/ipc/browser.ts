// How the page of a browser-style app drives its tabs, through `kivostrell.browser`. The arguments
// come from an app, so they are untrusted. Any other caller, or a missing tab, gets null.
import type { BrowserWebBridgeTabInfo, PageWish, TabProblem } from '../browser/tabs.ts';
import type { Failure } from './index.ts';

type Done = true | null;

interface ListedTab extends BrowserWebBridgeTabInfo {
  problem?: TabProblem;
  wish?: PageWish;
  /** The agent goes on once the user has left this tab to it: shows it, and has stopped typing. */
  isAwaited: boolean;
}

export interface BrowserCalls {
  /** The new tab is active, and stays hidden until `setTabBounds` has placed it. */
  'kivostrell:browser:newTab': (url?: unknown) => string | null;
  /** For a page that has reloaded, for example in another window. */
  'kivostrell:browser:listTabs': () => ListedTab[] | null;
  'kivostrell:browser:navigate': (tabId: unknown, url: unknown) => Done;
  'kivostrell:browser:back': (tabId: unknown) => Done;
  'kivostrell:browser:forward': (tabId: unknown) => Done;
  'kivostrell:browser:reload': (tabId: unknown, force?: unknown) => Done;
  'kivostrell:browser:stop': (tabId: unknown) => Done;
  'kivostrell:browser:closeTab': (tabId: unknown) => Done;
  'kivostrell:browser:activateTab': (tabId: unknown) => boolean | null;
  'kivostrell:browser:openDevTools': (tabId: unknown) => Done;
  /** The rectangle is in the CSS pixels of the calling page. */
  'kivostrell:browser:setTabBounds': (tabId: unknown, rectangle: unknown) => Done;
  /** Decides on the tab's `wish`. */
  'kivostrell:browser:answerWish': (tabId: unknown, isAllowed: unknown) => Done;
  'kivostrell:browser:showDownload': (downloadId: unknown) => Done;
  'kivostrell:browser:cancelDownload': (downloadId: unknown) => Done;
  'kivostrell:browser:environmentDiagnostics': (
    tabId?: unknown,
  ) => { ok: true; diagnostics: object } | Failure;
}

declare module './index.ts' {
  interface Calls extends BrowserCalls {}
}
