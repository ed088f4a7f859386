// Builders for the members of `desktopAPI`. A row names a channel, which gives the member its type.
import type { Calls, Pushes, Sends } from './index.ts';

/** Constants that a page can read without a round trip. */
export interface DesktopApiValues {
  platform: string;
  /** The shell shows the main chat in a frame. */
  mainChatIframePreload: boolean;
  /** Empty when no such service is set. */
  feedbackServiceUrl: string;
  officialOrigin: string;
  /** Whether this copy knows where new versions of the desktop are released. */
  hasUpdateFeed: boolean;
}

export type DesktopApiRow =
  | { kind: 'call' | 'send' | 'switch-mode'; channel: string }
  /** Without `onThrow`, an error of the page's listener escapes into the message dispatch. */
  | { kind: 'on'; channel: string; onThrow?: 'ignore' | 'log' }
  | { kind: 'value'; name: keyof DesktopApiValues };

export interface DesktopApiTable {
  readonly [member: string]: DesktopApiRow | DesktopApiTable;
}

export function call<C extends keyof Calls>(channel: C) {
  return { kind: 'call', channel } as const;
}

/** Announces the switch to the page before and after the call. */
export function switchMode<C extends keyof Calls>(channel: C) {
  return { kind: 'switch-mode', channel } as const;
}

export function send<C extends keyof Sends>(channel: C) {
  return { kind: 'send', channel } as const;
}

export function on<C extends keyof Pushes>(channel: C, onThrow?: 'ignore' | 'log') {
  return { kind: 'on', channel, onThrow } as const;
}

export function value<N extends keyof DesktopApiValues>(name: N) {
  return { kind: 'value', name } as const;
}
