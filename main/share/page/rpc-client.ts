// The script that gives a visitor's page its `kivostrell` object.
import {
  CLOSE_REPLACED,
  MAX_MESSAGE_BYTES,
  SHARE_SUBPROTOCOL,
  SHARE_SUBPROTOCOL_PREFIX,
} from '@kivostrell/share-relay/protocol';
import { BROWSER_MEMBERS } from '../../../contracts/app-bridge/browser-members.ts';
import { PAGE_MEMBERS } from '../../../contracts/app-bridge/page-members.ts';
import type { ShareModeAlias } from '../../../contracts/ipc/share.ts';
import {
  APP_COPY_KEY,
  APP_STATE_KEY,
  READONLY_MUTATE_METHODS,
  REPLY_PART_MARK,
  SHARE_ERRORS,
} from '../../../contracts/share/rpc.ts';
import { applyChange, findChange } from '../state-changes.ts';
import { followUpdates } from './page-updates.ts';
import { NOT_SUPPORTED } from './sdk-stub.ts';
import { transferState } from './state-transfer.ts';
import { exposeVisitorBridge } from './visitor-bridge.ts';
import { connectToHost, type InvokeHost } from './visitor-connection.ts';

export const VISITOR_NOISE_BUNDLE_PATH = '/__share-e2e/visitor-noise.js';

/** The page global `__KIVOSTRELL_SHARE_RPC`. */
export interface RpcClientConfig {
  wsUrl: string;
  shortcode: string;
  shareToken: string;
  appCopy: number;
  shareMode: ShareModeAlias;
  pinRequired: boolean;
  e2eVisitorBundleUrl?: string;
}

const constants = {
  subprotocol: SHARE_SUBPROTOCOL,
  tokenPrefix: SHARE_SUBPROTOCOL_PREFIX,
  closeReplaced: CLOSE_REPLACED,
  maxMessageBytes: MAX_MESSAGE_BYTES,
  bundlePath: VISITOR_NOISE_BUNDLE_PATH,
  stateKey: APP_STATE_KEY,
  copyKey: APP_COPY_KEY,
  partMark: REPLY_PART_MARK,
  errors: SHARE_ERRORS,
  changes: READONLY_MUTATE_METHODS,
  notSupported: NOT_SUPPORTED,
  members: PAGE_MEMBERS,
  browserMembers: BROWSER_MEMBERS.map((name) => `browser.${name}`),
};

export type ClientConstants = typeof constants;

/** The same for every page. */
export function renderRpcClientScript(): string {
  return `<!-- KivoStrell share-tunnel: inline RPC client -->
<script>(() => {
  const config = window.__KIVOSTRELL_SHARE_RPC;
  if (typeof config?.wsUrl !== 'string') return;
  const constants = ${JSON.stringify(constants)};
  const invoke = (${findOuterConnection})(config)
    ?? (${connectToHost})(config, constants, ${loadEncryptionBundle}, (${followUpdates})(config));
  const state = (${transferState})(invoke, ${findChange}, ${applyChange});
  (${exposeVisitorBridge})(invoke, constants, state);
})();</script>`;
}

/**
 * Runs in the page. A frame within a page of its own share uses that page's connection: a second one
 * with the same visitor id would replace the first, and ask for the PIN again.
 */
function findOuterConnection({ shortcode }: RpcClientConfig): InvokeHost | undefined {
  try {
    const outer = parent as Window & {
      __KIVOSTRELL_SHARE_RPC?: RpcClientConfig;
      __kivostrellShareRpcInvoke?: InvokeHost;
    };
    const isOwnShare = outer !== window && outer.__KIVOSTRELL_SHARE_RPC?.shortcode === shortcode;
    return isOwnShare ? outer.__kivostrellShareRpcInvoke : undefined;
  } catch {
    // Another site embeds the page.
    return undefined;
  }
}

/** Runs in the page. Only the first call loads anything. */
function loadEncryptionBundle(config: RpcClientConfig, { bundlePath }: ClientConstants): void {
  const name = '__kivostrellShareE2EReady';
  const marker = 'data-kivostrell-share-e2e';
  if (name in window) return;
  const ready = new Promise<void>((resolve, reject) => {
    if (document.querySelector(`script[${marker}]`)) return resolve();
    const script = Object.assign(document.createElement('script'), {
      type: 'module',
      crossOrigin: 'anonymous',
      src: `${config.e2eVisitorBundleUrl || bundlePath}?v=${config.shortcode}`,
      onload: () => resolve(),
      onerror: () => reject(new Error('the encryption bundle did not load')),
    });
    script.setAttribute(marker, 'visitor-noise');
    document.head.append(script);
  });
  // Storage works without the bundle.
  ready.catch(() => {});
  Object.defineProperty(window, name, { value: ready });
}
