// The bot's stored settings: its config file, its secrets and its service addresses.
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import type {
  FeishuQrDomain,
  FeishuRuntimeConfig,
  FeishuSavedConfig,
  FeishuSecretKey,
} from '../../contracts/ipc/feishu.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { getUserDataDir } from '../core/paths.ts';
import { toSecureOrigin } from '../core/service-addresses.ts';
import { readStateFile } from '../core/state-file.ts';
import {
  deleteAppSecret,
  getSecretRoot,
  readAppSecret,
  writeAppSecret,
} from '../secrets/app-secret-store.ts';

export type FeishuCredentials = Pick<FeishuRuntimeConfig, 'appId' | 'appSecret' | 'domain'>;

const FEISHU_APP_ID = '__feishu__';
export const DEFAULT_ACCOUNT_ID = 'default';

const DEFAULT_ADDRESSES = {
  KIVOSTRELL_FEISHU_API: 'https://open.feishu.cn',
  KIVOSTRELL_LARK_API: 'https://open.larksuite.com',
  KIVOSTRELL_FEISHU_ACCOUNTS: 'https://accounts.feishu.cn',
  KIVOSTRELL_LARK_ACCOUNTS: 'https://accounts.larksuite.com',
};

export function getServiceOrigin(domain: FeishuQrDomain, service: 'API' | 'ACCOUNTS'): string {
  const variable = `KIVOSTRELL_${domain === 'lark' ? 'LARK' : 'FEISHU'}_${service}` as const;
  const origin = toSecureOrigin(process.env[variable] || DEFAULT_ADDRESSES[variable]);
  if (!origin) throw new Error(`INVALID_ADDRESS: ${variable} must use HTTPS, except on loopback`);
  return origin;
}

export const toDomain = (value: unknown, otherwise: FeishuQrDomain = 'feishu'): FeishuQrDomain =>
  value === 'feishu' || value === 'lark' ? value : otherwise;

export const getFeishuFile = (name: string) => join(getUserDataDir(), 'feishu-bridge', name);
export const getOwnerCacheFile = () => getFeishuFile('owners.json');

export const readFeishuFile = (name: string) => readStateFile(getFeishuFile(name), isRecord);

export function readFeishuConfig(): FeishuSavedConfig | null {
  const { accountId, appId, domain, enabled, updatedAt } = readFeishuFile('config.json') ?? {};
  if (!isText(appId)) return null;
  return {
    version: 1,
    accountId: isText(accountId) ? accountId : DEFAULT_ACCOUNT_ID,
    appId,
    domain: toDomain(domain),
    enabled: enabled === true,
    updatedAt: Number(updatedAt) || 0,
  };
}

export function writeFeishuConfig({
  accountId,
  appId,
  domain,
  enabled,
}: Pick<FeishuSavedConfig, 'appId' | 'domain' | 'enabled'> & {
  accountId?: string | undefined;
}): FeishuSavedConfig {
  const config: FeishuSavedConfig = {
    version: 1,
    accountId: accountId || DEFAULT_ACCOUNT_ID,
    appId,
    domain,
    enabled,
    updatedAt: Date.now(),
  };
  replaceFileSync(getFeishuFile('config.json'), JSON.stringify(config, null, 2));
  return config;
}

export function setFeishuConfigEnabled(enabled: boolean): void {
  const config = readFeishuConfig();
  if (config) writeFeishuConfig({ ...config, enabled });
}

export const readFeishuSecret = (key: FeishuSecretKey) =>
  readAppSecret(getSecretRoot(), FEISHU_APP_ID, key);

export const writeFeishuSecret = (key: FeishuSecretKey, value: string) =>
  writeAppSecret(getSecretRoot(), FEISHU_APP_ID, key, value);

export const deleteFeishuSecret = (key: FeishuSecretKey) =>
  deleteAppSecret(getSecretRoot(), FEISHU_APP_ID, key);

/** The saved config with its secret, if both exist. */
export function readSavedRuntime(): FeishuRuntimeConfig | undefined {
  const config = readFeishuConfig();
  const appSecret = config && readFeishuSecret('app-secret');
  if (!config || !appSecret) return undefined;
  return { accountId: config.accountId, appId: config.appId, appSecret, domain: config.domain };
}

export function readFeishuConnectorBindingStatus() {
  return { bound: readSavedRuntime() !== undefined, config: readFeishuConfig() };
}
