// App pages that the shell shows in an inline frame. The shell relays their bridge traffic.
import type { AppThemeData } from './app-view.ts';
import { call, on, send } from './rows.ts';

export interface AppFrameRequest {
  appId: string;
  /** The entry page. */
  html: string;
  /** Elements for the page's head, placed after the host's own. */
  headElements: string;
}

export interface AppFrameAppearance {
  locale: string;
  theme: AppThemeData;
}

/** A `documentId` is chosen by the shell and stands for one load of a frame's page. */
export interface AppFrameCalls {
  /** Makes the frame the app's only page. False if its view is at work, and has to be shown instead. */
  'app-frame:open': (appId: string) => boolean;
  /** Answers the address to load, on an origin that only this app has. */
  'app-frame:prepare': (request: AppFrameRequest) => string;
  /** Answers once closing the app's frame would end no background work. */
  'app-frame:when-idle': (appId: string) => void;
  /** From the framed page itself: what the user types from here on waits for its next document. */
  'app-frame:hold-keys': () => void;
  'app-frame:call': (documentId: string, channel: string, args: unknown[]) => unknown;
}

export interface AppFrameSends {
  'app-frame:attach': (documentId: string, appId: string) => void;
  /** The page has loaded, and is sent its context, its storage and the keys that wait for it. */
  'app-frame:ready': (
    documentId: string,
    appearance: AppFrameAppearance,
    mayTakeKeyboard: boolean,
  ) => void;
  /** From the framed page itself, when asked and before it goes: what the user has typed into it. */
  'app-frame:keep-state': (state: unknown) => void;
  /** From the framed page itself: whether it had a field for the keys. */
  'app-frame:typed': (isTaken: boolean) => void;
  'app-frame:send': (documentId: string, channel: string, args: unknown[]) => void;
  /** Opens a web or mail link outside, unless the app may not reach it. */
  'app-frame:open-link': (documentId: string, url: string) => void;
  /** Ends the document's sockets, processes and background tasks. */
  'app-frame:detach': (documentId: string) => void;
  /** The app's frame is gone, not only its document. */
  'app-frame:close': (appId: string) => void;
}

export interface AppFramePushes {
  /** For the document, except "kivo:crashed", which tells the shell that the document is lost. */
  'app-frame:push': { documentId: string; channel: string; payload: unknown };
}

declare module './index.ts' {
  interface Calls extends AppFrameCalls {}
  interface Sends extends AppFrameSends {}
  interface Pushes extends AppFramePushes {}
}

export const appFrameApi = {
  appFrame: {
    open: call('app-frame:open'),
    prepare: call('app-frame:prepare'),
    attach: send('app-frame:attach'),
    ready: send('app-frame:ready'),
    call: call('app-frame:call'),
    send: send('app-frame:send'),
    openLink: send('app-frame:open-link'),
    detach: send('app-frame:detach'),
    close: send('app-frame:close'),
    whenIdle: call('app-frame:when-idle'),
    onPush: on('app-frame:push'),
  },
};
