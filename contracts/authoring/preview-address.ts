import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { PREVIEW_HOSTNAME, type ServerAccess } from './server-routes.ts';

/** Opens previews and nothing else. The server's token cannot be derived from it. */
export const previewTokenOf = (serverToken: string) =>
  bytesToHex(sha256(utf8ToBytes(`preview:${serverToken}`)));

/** The server trades the token for a cookie, and redirects to the address without it. */
export function previewUrl({ url, token }: ServerAccess, appId: string): string {
  const origin = `http://${PREVIEW_HOSTNAME}:${new URL(url).port}`;
  return `${origin}/apps/${appId}/index.html?preview_token=${previewTokenOf(token)}`;
}
