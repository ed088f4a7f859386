// Connects a Feishu/Lark bot to the agent.
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

export type FeishuQrDomain = 'feishu' | 'lark';

/** The credentials of a running connection. They stay in memory. */
export interface FeishuRuntimeConfig {
  accountId: string;
  appId: string;
  appSecret: string;
  domain: FeishuQrDomain;
}

export interface FeishuSavedConfig {
  version: 1;
  accountId: string;
  appId: string;
  domain: FeishuQrDomain;
  /** Connect when the program starts. */
  enabled: boolean;
  updatedAt: number;
}

export const SECRET_KEYS = ['app-secret', 'verify-token', 'encrypt-key'] as const;
export type FeishuSecretKey = (typeof SECRET_KEYS)[number];

export type FeishuStatus =
  | { state: 'idle' | 'stopped' }
  | { state: 'connecting' | 'reconnecting' | 'suspended'; attempt: number }
  /** `ownerUnknown`: the platform did not say who owns the bot, so no message runs the agent. */
  | { state: 'connected'; ownerUnknown?: true }
  | { state: 'error'; error: string };

export interface FeishuMention {
  openId: string;
  name?: string;
}

/** One inbound message, as the shell and subscribed apps receive it. */
export interface FeishuMessageEvent {
  type: 'im.message.receive_v1';
  eventType: 'im.message.receive_v1';
  accountId: string;
  chatId: string;
  chatType?: 'group' | 'p2p';
  threadId?: string;
  rootId?: string;
  senderOpenId: string;
  senderName?: string;
  mentions: FeishuMention[];
  text: string;
  messageId: string;
  ts: number;
  receivedAt: string;
}

/** `ok` says that the start was accepted; `state` is what its first attempt reached. */
export interface FeishuStartResult {
  ok: true;
  state: FeishuStatus['state'];
  skipped?: 'already-running' | 'disabled';
}

export interface FeishuQrBeginResult {
  ok: true;
  deviceCode: string;
  verificationUri: string;
  /** The content of the QR code. */
  verificationUriComplete: string;
  userCode: string;
  intervalSec: number;
  expiresAt: number;
  domain: FeishuQrDomain;
  pollDomain: FeishuQrDomain;
}

export interface FeishuQrPollRequest {
  deviceCode?: string | undefined;
  domain?: string | undefined;
  pollDomain?: string | undefined;
  intervalSec?: number | undefined;
}

export type FeishuQrPollResult = { domain: FeishuQrDomain } & (
  | { ok: true; status: 'pending'; pollDomain: FeishuQrDomain; intervalSec: number }
  | { ok: true; status: 'success'; appId: string; appSecret: string; openId?: string }
  | { ok: false; status: 'denied' | 'expired' | 'error'; error: string; intervalSec?: number }
);

export interface FeishuCalls {
  /** Saves the config as enabled, but not the secret. */
  'feishu:start': (runtime: FeishuRuntimeConfig) => FeishuStartResult | Failure;
  /** Lets running answers finish first. */
  'feishu:stop': () => { ok: true } | Failure;
  'feishu:auto-start': () => FeishuStartResult | Failure;
  'feishu:status': () => FeishuStatus;
  'feishu:config-load': () =>
    | { ok: true; config: FeishuSavedConfig | null; hasSecret: boolean }
    | Failure;
  'feishu:config-save': (config: {
    accountId?: string;
    appId?: string;
    domain?: string;
    enabled?: boolean;
  }) => { ok: true; config: FeishuSavedConfig } | Failure;
  /** Opens and closes a connection of its own. Stores nothing. */
  'feishu:test-connection': (
    credentials: Pick<FeishuRuntimeConfig, 'appId' | 'appSecret' | 'domain'>,
  ) => { ok: true } | Failure;
  'feishu:qr-begin': (request?: { domain?: string }) => FeishuQrBeginResult | Failure;
  /** A success remembers the scanning user as the bot's owner; the caller stores the rest. */
  'feishu:qr-poll': (request: FeishuQrPollRequest) => FeishuQrPollResult;
  'feishu:secret-write': (key: FeishuSecretKey, value: string) => { ok: true } | Failure;
  'feishu:secret-load': (key: FeishuSecretKey) => { ok: true; value: string | null } | Failure;
  'feishu:secret-delete': (key: FeishuSecretKey) => { ok: true } | Failure;
}

export interface FeishuPushes {
  'feishu:status': FeishuStatus;
  'feishu:event': FeishuMessageEvent;
}

declare module './index.ts' {
  interface Calls extends FeishuCalls {}
  interface Pushes extends FeishuPushes {}
}

export const feishuApi = {
  feishu: {
    start: call('feishu:start'),
    stop: call('feishu:stop'),
    autoStart: call('feishu:auto-start'),
    status: call('feishu:status'),
    configLoad: call('feishu:config-load'),
    configSave: call('feishu:config-save'),
    testConnection: call('feishu:test-connection'),
    qrBegin: call('feishu:qr-begin'),
    qrPoll: call('feishu:qr-poll'),
    secretWrite: call('feishu:secret-write'),
    secretLoad: call('feishu:secret-load'),
    secretDelete: call('feishu:secret-delete'),
    onStatus: on('feishu:status'),
    onEvent: on('feishu:event'),
  },
};
