// What the debug hooks record inside an app's page. Times are epoch milliseconds.

export interface PageError {
  ts: number;
  type: 'error' | 'unhandledrejection';
  msg: string;
  src?: string | null;
  line?: number | null;
  col?: number | null;
  stack?: string | null;
}

export type ConsoleLevel = 'log' | 'info' | 'warn' | 'error' | 'debug';

export interface ConsoleEntry {
  ts: number;
  level: ConsoleLevel;
  args: string[];
}

export interface TimelineEntry extends Partial<PageError> {
  /** Counts from 1 in each document. */
  seq: number;
  stream: 'main';
  kind: 'error' | 'console';
  ts: number;
  level?: ConsoleLevel;
}

export interface PageHealth {
  /** Only says whether the document has loaded, whatever its errors. */
  status: 'healthy' | 'loading';
  readyState: string;
  hasError: boolean;
  errorCount: number;
  logCount: number;
  ts: number;
}

export interface NetworkEntry {
  ts: number;
  url: string;
  initiator: string;
  /** 0 when the request failed or another origin hides its status. */
  status: number;
  durationMs: number;
  bytes: number;
}

export interface ElementSummary {
  /** For example `button#save.primary`. */
  element: string;
  text: string;
  /** Of a form field; never that of a password field. */
  value?: string;
  visible: boolean;
  enabled: boolean;
  rect: { x: number; y: number; width: number; height: number };
}

/** The getters on the page's window. They return copies, oldest entry first. */
export interface DebugHooks {
  __kivostrell_errors(): PageError[];
  __kivostrell_console_log(): ConsoleEntry[];
  __kivostrell_timeline(): TimelineEntry[];
  __kivostrell_lcp(): number | null;
  __kivostrell_health(): PageHealth;
}
