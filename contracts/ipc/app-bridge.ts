// The two channels of app pages, and what the shell hears of their one-way messages.
import { on } from './rows.ts';

export interface AppBridgeCalls {
  /** Never rejects: a failure is a `BridgeErrorReply`. See `contracts/app-bridge`. */
  'kivo:invoke': (action: unknown, payload: unknown) => unknown;
}

export interface AppBridgeSends {
  'kivo:message': (message: unknown) => void;
}

/** Except for `appId`, these fields are an app's own words and are not validated. */
export interface AppBridgePushes {
  'kivo:app-diagnostic': { appId: string; diagnostics: unknown };
  'kivo:app-action': { appId: string; action: unknown; payload: unknown };
  /** Events of the shell's own scripts in the page, such as "qv:element-selected" of the picker. */
  'kivo:element-selected': { appId: string; type: string; payload: unknown };
}

declare module './index.ts' {
  interface Calls extends AppBridgeCalls {}
  interface Sends extends AppBridgeSends {}
  interface Pushes extends AppBridgePushes {}
}

export const appBridgeApi = {
  appBridge: {
    onDiagnostic: on('kivo:app-diagnostic'),
    onAction: on('kivo:app-action'),
    onPageScriptEvent: on('kivo:element-selected'),
  },
};
