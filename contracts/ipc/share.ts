// Shares an app with outside visitors through a relay. These channels reject when they fail.
import { call, on } from './rows.ts';

export type ShareHostState = 'idle' | 'connecting' | 'online' | 'offline' | 'error';

export interface ShareHostStatus {
  state: ShareHostState;
  /** The port of the loopback file server; 0 when it does not listen. */
  localPort: number;
  /**
   * Why this desktop cannot share at all. `no-relay`: `KIVOSTRELL_SHARE_TUNNEL_URL` is not set.
   * `disabled`: `KIVOSTRELL_SHARE_DISABLED` is. `failed`: the host did not start.
   */
  unavailable?: 'no-relay' | 'disabled' | 'failed';
}

/** The modes that the user picks from. `private-only` admits the same calls as `collab`. */
export const SHARE_MODE_ALIASES = ['readonly', 'collab', 'private-only'] as const;
export type ShareModeAlias = (typeof SHARE_MODE_ALIASES)[number];

export interface ShareRegistrationOptions {
  /** `collab` by default. */
  shareMode?: ShareModeAlias;
  /** By default the relay chooses the lifetime; it also caps it. */
  ttlMs?: number;
  pin?: string;
}

export interface ShareLinkPair {
  /** Points at the file server, so it is a loopback address unless that is bound to another. */
  lan: string | null;
  wan: string;
}

export interface ShareRegistration {
  appId: string;
  shortcode: string;
  shareToken: string;
  expiresAt: number;
  link: ShareLinkPair;
  shareMode?: ShareModeAlias;
}

export interface ShareTokenRotation {
  shortcode: string;
  shareToken: string;
  closedConnections: number;
}

/** One call of a visitor. The visitor chooses `key`, so treat it and `error` as untrusted. */
export interface AuditRow {
  ts: number;
  app_id: string;
  shortcode: string;
  session_id: string;
  method: string;
  key: string | null;
  status: 'ok' | 'error';
  error: string | null;
  visitor_ip_hint: string | null;
}

export type AuditRowRead = AuditRow & { id: number };

export interface ShareExpiryReminder {
  appId: string;
  shortcode: string;
  expiresAt: number;
  ts: number;
}

export interface ShareCalls {
  'share:get-state': () => ShareHostStatus;
  /** Replaces an earlier share of the app. The only valid `appPath` is `/<appId>/`. */
  'share:register-app': (
    appId: string,
    appPath?: string | null,
    options?: ShareRegistrationOptions,
  ) => ShareRegistration;
  'share:revoke-app': (appId: string) => { ok: true; closedConnections: number };
  /** Never lists an expired share. */
  'share:list-registrations': () => ShareRegistration[];
  'share:renew-app': (appId: string, extendMs?: number) => ShareRegistration;
  /** Stops every share, and lists their app ids. */
  'share:panic': () => { ok: true; revoked: string[] };
  /** Newest first; 50 rows by default and 1000 at most. */
  'share:get-recent-audit': (shortcode: string, limit?: number) => AuditRowRead[];
  /** Disconnects the visitors. The link stays valid and hands out the new token. */
  'share:rotate-token': (appId: string) => ShareTokenRotation;
}

export interface SharePushes {
  /** A share ends within the hour. */
  'share:expiry-reminder': ShareExpiryReminder;
  /** The host's state or its list of shares has changed: read them again. */
  'share:changed': null;
}

declare module './index.ts' {
  interface Calls extends ShareCalls {}
  interface Pushes extends SharePushes {}
}

export const shareApi = {
  share: {
    getState: call('share:get-state'),
    listRegistrations: call('share:list-registrations'),
    registerApp: call('share:register-app'),
    revokeApp: call('share:revoke-app'),
    renewApp: call('share:renew-app'),
    panic: call('share:panic'),
    rotateShareToken: call('share:rotate-token'),
    getRecentAudit: call('share:get-recent-audit'),
    onExpiryReminder: on('share:expiry-reminder'),
    onChanged: on('share:changed'),
  },
};
