// The service's address and the publisher's account. Nothing is cached: every call reads the file.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { arch, cpus, hostname, platform, totalmem } from 'node:os';
import type {
  MarketplaceConfigPatch,
  MarketplaceConfigSnapshot,
} from '../../contracts/ipc/marketplace.ts';
import {
  isWebAddress,
  normalizeMarketplaceBaseUrl,
} from '../../contracts/marketplace/marketplace-url.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, textOf } from '../../contracts/records.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';
import { sendReportsTo } from '../logs/service-address.ts';
import {
  deleteAppSecret,
  getSecretRoot,
  readAppSecret,
  writeAppSecret,
} from '../secrets/app-secret-store.ts';
import { marketplaceFile, writeMarketplaceFile } from './files.ts';
import { jsonRequest, marketFetch } from './market-fetch.ts';

export interface MarketplaceConfig {
  /** Normalized; empty when no service is set. */
  base_url: string;
  /** Empty when signed out. Kept in the secret store, not in the file. */
  bearer_token: string;
  user_display_name: string;
  username: string;
  email: string;
  /** Only older files hold one. */
  phone?: string;
  phone_masked: string;
}

const CONFIG_FILE = 'marketplace-config.json';
const DEVICE_ID_FILE = 'marketplace-device-id';
const DEV_API_URL = 'http://127.0.0.1:5310';
/** Every app id contains a dot, so no app can read the secrets of this owner. */
const SECRET_OWNER = 'marketplace';
const PATCH_FIELDS = [
  'base_url',
  'bearer_token',
  'user_display_name',
  'username',
  'email',
  'phone_masked',
] as const;

const noIdentity = {
  user_display_name: '',
  username: '',
  email: '',
  phone: undefined,
  phone_masked: '',
};

export function loadConfig(): MarketplaceConfig {
  const stored = readStateFile(marketplaceFile(CONFIG_FILE), isRecord) ?? {};
  const base_url = resolveStoredBaseUrl(textOf(stored.base_url));
  const keptToken = readToken(tokenKey(base_url));
  const formerToken =
    textOf(stored.bearer_token) || (keptToken ? '' : readToken(formerTokenKey(base_url)));
  const config = {
    base_url,
    bearer_token: formerToken || keptToken,
    user_display_name: textOf(stored.user_display_name),
    username: textOf(stored.username) || textOf(stored.user_id),
    email: textOf(stored.email),
    ...(typeof stored.phone === 'string' && { phone: stored.phone }),
    phone_masked: textOf(stored.phone_masked),
  };
  if (formerToken) moveTokenToSecretStore(config);
  return config;
}

/** Merges into the file as it is now, so a change made during a request to the service survives. */
export function updateConfig(change: (current: MarketplaceConfig) => MarketplaceConfig): void {
  const current = loadConfig();
  const next = change(current);
  saveConfig(next);
  if (isSameService(current.base_url, next.base_url)) return;
  storeToken(current.base_url, '');
  sendReportsTo(next.base_url);
}

/** Another account must not inherit the e-mail address or phone number of the previous one. */
export function forAccount(current: MarketplaceConfig, username?: string): MarketplaceConfig {
  const isOtherAccount = username && current.username && username !== current.username;
  return isOtherAccount ? { ...current, ...noIdentity } : current;
}

export function getConfigSnapshot(): { ok: true } & MarketplaceConfigSnapshot {
  const { bearer_token, phone: _, ...visible } = loadConfig();
  return { ok: true, ...visible, authenticated: bearer_token !== '', device_id: getDeviceId() };
}

export async function setConfig(given: MarketplaceConfigPatch): Promise<{ ok: true }> {
  const patch: MarketplaceConfigPatch = {};
  for (const field of PATCH_FIELDS) {
    if (typeof given?.[field] === 'string') patch[field] = given[field];
  }
  if (patch.base_url !== undefined) {
    patch.base_url = normalizeMarketplaceBaseUrl(patch.base_url, getDefaultBaseUrl());
    if (patch.base_url && !isWebAddress(patch.base_url)) {
      throw new Error('The marketplace address must begin with http:// or https://');
    }
  }
  const before = loadConfig();
  const isLogin = Boolean(patch.bearer_token) && patch.bearer_token !== before.bearer_token;
  const hasProfile = patch.user_display_name !== undefined || patch.username !== undefined;
  if (!isLogin && hasProfile && before.bearer_token && patch.bearer_token !== '') {
    await syncProfile(before, patch);
    if (loadConfig().bearer_token !== before.bearer_token) {
      throw new Error('The account changed while the profile was being saved');
    }
  }
  updateConfig((current) => {
    const base_url = patch.base_url ?? current.base_url;
    if (!isSameService(current.base_url, base_url)) {
      return { base_url, bearer_token: '', ...noIdentity, ...patch };
    }
    return { ...(isLogin ? forAccount(current, patch.username) : current), ...patch };
  });
  return { ok: true };
}

/** Identifies this installation at login. Analytics has an id of its own. */
export function getDeviceId(): string {
  const stored = readStoredDeviceId();
  if (stored.length >= 32) return stored;
  const facts = [hostname(), platform(), arch(), cpus()[0]?.model ?? '', totalmem()];
  const deviceId = sha256([...facts, getUserDataDir()].join('|'));
  writeMarketplaceFile(DEVICE_ID_FILE, deviceId);
  return deviceId;
}

export const isSameService = (one: string, other: string) => originOf(one) === originOf(other);

function readStoredDeviceId(): string {
  try {
    return readFileSync(marketplaceFile(DEVICE_ID_FILE), 'utf8').trim();
  } catch {
    return '';
  }
}

async function syncProfile(config: MarketplaceConfig, patch: MarketplaceConfigPatch) {
  const profile = { display_name: patch.user_display_name, username: patch.username };
  const request = jsonRequest('POST', profile, config.bearer_token);
  const result = await marketFetch(config.base_url, '/api/auth/update-profile', request);
  if (!result.ok) throw new Error(result.error);
}

function saveConfig({ bearer_token, ...config }: MarketplaceConfig): void {
  const { base_url, user_display_name, username, email, phone, phone_masked } = config;
  const stored = { base_url, user_display_name, username, email, phone, phone_masked };
  storeToken(base_url, bearer_token);
  writeMarketplaceFile(CONFIG_FILE, JSON.stringify(stored, null, 2));
}

function moveTokenToSecretStore(config: MarketplaceConfig): void {
  try {
    saveConfig(config);
  } catch (error) {
    console.warn(`[marketplace] the token stays in ${CONFIG_FILE}: ${messageOf(error)}`);
  }
}

const readToken = (key: string) => readAppSecret(getSecretRoot(), SECRET_OWNER, key) ?? '';

function storeToken(baseUrl: string, token: string): void {
  if (token) writeAppSecret(getSecretRoot(), SECRET_OWNER, tokenKey(baseUrl), token);
  else deleteAppSecret(getSecretRoot(), SECRET_OWNER, tokenKey(baseUrl));
  deleteAppSecret(getSecretRoot(), SECRET_OWNER, formerTokenKey(baseUrl));
}

/**
 * All profiles share the secret store, and a token must only ever reach the origin that issued it. The
 * device id lies in the profile, so it stays the same when that moves to another folder or computer.
 */
const tokenKey = (baseUrl: string) => nameToken(getDeviceId(), baseUrl);

/** Earlier versions told the profiles apart by their folders. */
const formerTokenKey = (baseUrl: string) => nameToken(getUserDataDir(), baseUrl);

const nameToken = (profile: string, baseUrl: string) =>
  `token-${sha256(`${profile}|${originOf(baseUrl)}`).slice(0, 32)}`;

function getDefaultBaseUrl(): string {
  const fallback = process.env.NODE_ENV === 'development' ? DEV_API_URL : '';
  return normalizeMarketplaceBaseUrl(process.env.KIVOSTRELL_MARKETPLACE_URL ?? '', fallback);
}

/** The address that a development build left behind gives way to this build's default. */
function resolveStoredBaseUrl(stored: string): string {
  const baseUrl = normalizeMarketplaceBaseUrl(stored, getDefaultBaseUrl());
  return baseUrl === DEV_API_URL ? getDefaultBaseUrl() || baseUrl : baseUrl;
}

const originOf = (address: string) => URL.parse(address)?.origin ?? '';
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
