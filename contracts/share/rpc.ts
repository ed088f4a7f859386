// The calls that a visitor's page makes to the desktop, one JSON object per line, and who may make them.
import type { AppSharingCapabilities, ShareMode } from '../manifest/types.ts';
import { isOneOf } from '../records.ts';

export interface RpcRequest {
  id: string;
  method: string;
  args: Record<string, unknown>;
  share_token: string;
  app_id?: string;
  session_id?: string;
  /** The copy of the app that the page belongs to: each merge makes a higher one. */
  app_copy?: number;
}

export interface RpcResponse {
  id: string;
  result: unknown;
  error: { code: ShareErrorCode; message: string } | null;
  share_mode_violation: boolean;
}

/** Why a call can fail, and what a visitor reads then. Null if only the app's author can act on it. */
export const SHARE_ERRORS = {
  READONLY_VIOLATION: null,
  CAPABILITY_DENIED: null,
  UNSUPPORTED_METHOD: null,
  MALFORMED_RESPONSE: null,
  PIN_REQUIRED: null,
  PIN_INVALID: { en: 'PIN incorrect, please retry.', zh: 'PIN 错误，请重试。' },
  PIN_RATE_LIMITED: {
    en: 'Too many PIN attempts; try again later.',
    zh: 'PIN 尝试次数过多，请稍后再试。',
  },
  STALE_STATE: null,
  APP_CHANGED: {
    en: 'This app has been updated, and this page can no longer save.',
    zh: '此应用已更新，此页面无法再保存。',
  },
  QUOTA_EXCEEDED: {
    en: 'This app is full, so this was not saved. Delete something, or use smaller pictures.',
    zh: '此应用已满，未能保存。请删除一些内容，或使用较小的图片。',
  },
} as const satisfies Record<string, Record<'en' | 'zh', string> | null>;
export type ShareErrorCode = keyof typeof SHARE_ERRORS;

const READ_METHODS = ['loadData', 'storage.get', 'storage.list'] as const;
export const READONLY_MUTATE_METHODS = ['mutateState', 'storage.set', 'storage.remove'] as const;
export type ShareMethod = (typeof READ_METHODS | typeof READONLY_MUTATE_METHODS)[number];

/**
 * The key of the one state snapshot that all visitors of an app have in common. A reply with this id
 * was not asked for: it says that another visitor has saved the state.
 */
export const APP_STATE_KEY = '__appState';

/** The id of replies that tell a page unasked which copy of the app is the latest. */
export const APP_COPY_KEY = '__appCopy';

/**
 * Begins each message of a long reply but the last, and is no part of it. By these messages a page
 * knows that a slow connection works.
 */
export const REPLY_PART_MARK = '+';

export const isMutateMethod = (name: unknown) => isOneOf(READONLY_MUTATE_METHODS, name);

export function isSupportedMethod(name: unknown): name is ShareMethod {
  return isOneOf(READ_METHODS, name) || isMutateMethod(name);
}

type ShareModeTier = Exclude<ShareMode, 'readonly' | 'collab' | 'private-only'>;

export function resolveShareMode(mode: ShareMode): ShareModeTier {
  if (mode === 'readonly') return 'read-storage';
  return mode === 'collab' || mode === 'private-only' ? 'collab-shared' : mode;
}

const tierMethods: Record<ShareModeTier, readonly ShareMethod[]> = {
  'static-readonly': [],
  'read-storage': READ_METHODS,
  'per-visitor-storage': [...READ_METHODS, 'storage.set', 'storage.remove'],
  'collab-shared': [...READ_METHODS, ...READONLY_MUTATE_METHODS],
};

/** The reason for a refusal, or undefined. */
export function checkTierGate(tier: ShareModeTier, method: ShareMethod): string | undefined {
  const allowed = tierMethods[tier];
  if (allowed.includes(method)) return undefined;
  const permits = allowed.length === 0 ? 'zero RPC' : `only [${allowed.join('|')}]`;
  return `share_mode='${tier}' permits ${permits}; method "${method}" denied`;
}

/** The reason for a refusal, or undefined. The app's manifest can only narrow what the tier admits. */
export function checkCapabilityWhitelist(
  capabilities: AppSharingCapabilities | undefined,
  { method, args }: Pick<RpcRequest, 'method' | 'args'>,
): string | undefined {
  const { rpc_methods: methods, storage_key_prefixes: prefixes = [] } = capabilities ?? {};
  if (methods && !methods.includes(method)) {
    return `manifest sharing.capabilities.rpc_methods excludes "${method}"`;
  }
  if (prefixes.length === 0 || !method.startsWith('storage.')) return undefined;
  const field = method === 'storage.list' ? 'prefix' : 'key';
  const named = typeof args[field] === 'string' ? args[field] : '';
  if (named !== '' && prefixes.some((prefix) => named.startsWith(prefix))) return undefined;
  return field === 'prefix' && named === ''
    ? 'storage.list requires args.prefix when sharing.capabilities.storage_key_prefixes is set'
    : `${method} args.${field} ${JSON.stringify(named)} does not match any sharing.capabilities.storage_key_prefixes entry`;
}
