import { isOneOf, isRecord, isText } from '../records.ts';
import { expandBraces, MAX_ALTERNATIVES } from './globs.ts';
import { isIntegerWithin, refuse, show } from './problem.ts';
import { SHARE_MODES } from './types.ts';

/** How visitors authenticate, in addition to having the link. */
const SHARE_AUTH_MODES = ['none', 'pin'] as const;

/** The methods that visitors' pages may call. */
const SHARE_RPC_METHODS = [
  'loadData',
  'mutateState',
  'storage.get',
  'storage.list',
  'storage.remove',
  'storage.set',
] as const;

export function checkSharing({ sharing }: Record<string, unknown>): void {
  if (sharing === undefined) return;
  if (!isRecord(sharing)) refuse('sharing must be an object');
  const { share_mode, concurrency_limit, auth, allow_user_share, disclaimer } = sharing;
  if (typeof share_mode !== 'string') {
    refuse(`sharing.share_mode must be a string, got ${show(share_mode)}`);
  }
  if (!isOneOf(SHARE_MODES, share_mode)) {
    refuse(`sharing.share_mode must be one of ${show(SHARE_MODES)}, got ${show(share_mode)}`);
  }
  if (concurrency_limit !== undefined && !isIntegerWithin(concurrency_limit, 1)) {
    refuse(
      `sharing.concurrency_limit must be a positive integer if present, got ${show(concurrency_limit)}`,
    );
  }
  if (auth !== undefined && typeof auth !== 'string') {
    refuse(`sharing.auth must be a string if present, got ${show(auth)}`);
  }
  if (auth !== undefined && !isOneOf(SHARE_AUTH_MODES, auth)) {
    refuse(`sharing.auth must be one of ${show(SHARE_AUTH_MODES)} if present, got ${show(auth)}`);
  }
  if (allow_user_share !== undefined && typeof allow_user_share !== 'boolean') {
    refuse(`sharing.allow_user_share must be a boolean if present, got ${show(allow_user_share)}`);
  }
  if (disclaimer !== undefined && typeof disclaimer !== 'string') {
    refuse(`sharing.disclaimer must be a string if present, got ${show(disclaimer)}`);
  }
  checkSharingCapabilities(sharing.capabilities);
}

function checkSharingCapabilities(capabilities: unknown): void {
  if (capabilities === undefined) return;
  if (!isRecord(capabilities)) {
    refuse(`sharing.capabilities must be an object if present, got ${show(capabilities)}`);
  }
  checkWhitelist(
    'rpc_methods',
    capabilities.rpc_methods,
    "declare share_mode='static-readonly' instead of an empty whitelist",
    (method, field) => {
      if (!isText(method)) refuse(`${field} must be a non-empty string, got ${show(method)}`);
      if (!isOneOf(SHARE_RPC_METHODS, method)) {
        refuse(
          `${field} ${show(method)} is not a supported SDK method — must be one of [${SHARE_RPC_METHODS.join('|')}]`,
        );
      }
    },
  );
  checkWhitelist(
    'storage_key_prefixes',
    capabilities.storage_key_prefixes,
    'drop the field or list at least one prefix',
    (prefix, field) => {
      if (!isText(prefix)) refuse(`${field} must be a non-empty string, got ${show(prefix)}`);
    },
  );
  checkWhitelist(
    'http_serve_globs',
    capabilities.http_serve_globs,
    'drop the field (default `[**/*]`) or list at least one glob',
    (glob, field) => {
      if (!isText(glob) || glob.startsWith('/') || glob.split(/[\\/]/).includes('..')) {
        refuse(
          `${field} must be a non-empty glob pattern with no leading '/' or '..' traversal, got ${show(glob)}`,
        );
      }
      if (!expandBraces(glob)) refuse(`${field} has more than ${MAX_ALTERNATIVES} alternatives`);
    },
  );
}

function checkWhitelist(
  name: string,
  list: unknown,
  insteadOfEmpty: string,
  checkItem: (item: unknown, field: string) => void,
): void {
  if (list === undefined) return;
  const field = `sharing.capabilities.${name}`;
  if (!Array.isArray(list)) refuse(`${field} must be an array if present`);
  if (list.length === 0) refuse(`${field} must not be empty — ${insteadOfEmpty}`);
  const earlier = new Set<unknown>();
  for (const [index, item] of list.entries()) {
    checkItem(item, `${field}[${index}]`);
    if (earlier.has(item)) {
      refuse(`${field}[${index}] duplicates earlier entry ${show(item)}`);
    }
    earlier.add(item);
  }
}
