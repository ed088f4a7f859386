// Connects a WeChat bot to the agent.
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

/** What a QR login leaves, apart from its token. */
export interface WechatConfig {
  accountId: string;
  botId: string;
  baseUrl: string;
  /** The user who scanned the code: the only one whose messages run the agent. */
  userId?: string;
  /** Connect when the program starts. */
  enabled: boolean;
}

/** The errors of a status that only a new QR login ends; the shell translates them. */
export const WECHAT_LOGIN_EXPIRED = 'wechat session expired, please scan QR again';
export const WECHAT_OWNER_UNKNOWN = 'the owner of the wechat bot is unknown, please scan QR again';

export type WechatStatus =
  /** `connected` says that the long poll runs, not that the service has answered. */
  | { state: 'idle' | 'stopped' | 'connected' }
  | { state: 'connecting' | 'reconnecting' | 'suspended'; attempt: number }
  | { state: 'error'; error: string };

export interface WechatStartResult {
  ok: true;
  state: WechatStatus['state'];
  skipped?: 'already-running' | 'disabled';
}

export interface WechatQrBeginResult {
  ok: true;
  sessionKey: string;
  /** The content of the QR code. */
  qrUrl: string;
  expiresAt: number;
  intervalSec: number;
}

export type WechatQrPollResult =
  | { ok: true; status: 'pending'; scanned: boolean; intervalSec: number }
  | { ok: true; status: 'success'; config: WechatConfig }
  | { ok: false; status: 'expired' | 'error'; error: string };

export interface WechatCalls {
  'wechat:start': () => WechatStartResult | Failure;
  /** Cancels running answers. */
  'wechat:stop': () => { ok: true } | Failure;
  'wechat:auto-start': () => WechatStartResult | Failure;
  'wechat:status': () => WechatStatus;
  'wechat:config-load': () =>
    | { ok: true; config: WechatConfig | null; hasToken: boolean }
    | Failure;
  'wechat:qr-begin': () => WechatQrBeginResult | Failure;
  /** A success stores the login, but doesn't start the bot. */
  'wechat:qr-poll': (request?: { sessionKey?: string }) => WechatQrPollResult;
  /** A running bot keeps its token until it stops. */
  'wechat:credential-delete': () => { ok: true } | Failure;
}

export interface WechatPushes {
  'wechat:status': WechatStatus;
}

declare module './index.ts' {
  interface Calls extends WechatCalls {}
  interface Pushes extends WechatPushes {}
}

export const wechatApi = {
  wechat: {
    start: call('wechat:start'),
    stop: call('wechat:stop'),
    autoStart: call('wechat:auto-start'),
    status: call('wechat:status'),
    configLoad: call('wechat:config-load'),
    qrBegin: call('wechat:qr-begin'),
    qrPoll: call('wechat:qr-poll'),
    credentialDelete: call('wechat:credential-delete'),
    onStatus: on('wechat:status'),
  },
};
