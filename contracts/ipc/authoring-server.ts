import type { SdkIframeServerInfo } from '../authoring/server-routes.ts';
import type { Failure } from './index.ts';
import { call } from './rows.ts';

export interface AuthoringServerCalls {
  /** Reuses, adopts or starts the authoring server. Call it again after a lost connection. */
  'sdk-iframe:ensure-started': () => ({ ok: true } & SdkIframeServerInfo) | Failure;
  /** Call it before a draft gets a request that the main chat has worded: it may have read others' texts. */
  'sdk-iframe:note-handoff': (draftId: string) => { ok: true } | Failure;
}

declare module './index.ts' {
  interface Calls extends AuthoringServerCalls {}
}

export const authoringServerApi = {
  ensureSdkIframeServer: call('sdk-iframe:ensure-started'),
  noteMainChatHandoff: call('sdk-iframe:note-handoff'),
};
