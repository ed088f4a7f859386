import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { ServerAccess } from './server-routes.ts';

const hashOf = (text: string) => bytesToHex(sha256(utf8ToBytes(text)));

/**
 * Previews run generated code, so each app has an origin of its own, from which it reaches neither the
 * chat page and the API nor the files of other apps. Browsers resolve such names to this computer.
 */
export const previewHostname = (appId: string) => `app-${hashOf(appId).slice(0, 16)}.localhost`;

export const isPreviewHostname = (name: string) => /^app-[0-9a-f]{16}\.localhost$/.test(name);

/** Served to every preview. No app id starts with a dot. */
export const PREVIEW_LIBRARIES_PATH = '/apps/.libs/';

/** Opens previews and nothing else. The server's token cannot be derived from it. */
export const previewTokenOf = (serverToken: string) => hashOf(`preview:${serverToken}`);

/** The server trades the token for a cookie, and redirects to the address without it. */
export function previewUrl({ url, token }: ServerAccess, appId: string): string {
  const origin = `http://${previewHostname(appId)}:${new URL(url).port}`;
  return `${origin}/apps/${appId}/index.html?preview_token=${previewTokenOf(token)}`;
}
