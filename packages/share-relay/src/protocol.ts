// What the relay, its hosts and their visitors' pages agree on.
import { timingSafeEqual } from 'node:crypto';

export const TUNNEL_PATH = '/_tunnel';
/** Names the host that a host token belongs to. */
export const HOST_ID_HEADER = 'x-host-id';
/** The relay tells the host through which link a request came. */
export const SHORTCODE_HEADER = 'x-share-code';

/** The first bytes of a stream that carries a visitor's WebSocket instead of an HTTP request. */
export const RPC_STREAM_MARKER = 'RPC ';
export const RPC_PATH = '/__rpc';
export const SHARE_SUBPROTOCOL = 'kivostrell-share.v1';
/** Followed by the share token in base64url. */
export const SHARE_SUBPROTOCOL_PREFIX = `${SHARE_SUBPROTOCOL}.token.`;
/** The close code of a socket whose visitor has connected again. */
export const CLOSE_REPLACED = 4409;
/** Of a visitor's call. The relay ends the connection over a longer one. */
export const MAX_MESSAGE_BYTES = 4 * 1024 * 1024;

export interface ShortcodeRequest {
  hostId: string;
  appPath: string;
  ttlMs?: number;
  /** Both are kept when a host registers a share again. */
  shortcode?: string;
  shareToken?: string;
}

export interface ShortcodeGrant {
  shortcode: string;
  shareToken: string;
  expiresAt: number;
}

/** Compares secrets in a time that does not depend on where they differ. */
export function safeEqual(one: string, other: string): boolean {
  if (one.length !== other.length) return false;
  return timingSafeEqual(Buffer.from(one, 'utf16le'), Buffer.from(other, 'utf16le'));
}
