// The bot's stored state: its login, its token and its cursor in the message stream.
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import type { WechatConfig } from '../../contracts/ipc/wechat.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';
import {
  deleteAppSecret,
  getSecretRoot,
  readAppSecret,
  writeAppSecret,
} from '../secrets/app-secret-store.ts';

export interface WechatRuntimeConfig extends WechatConfig {
  botToken: string;
}

const WECHAT_APP_ID = '__wechat__';
const BOT_TOKEN_KEY = 'bot-token';

const getFile = (name: string) => join(getUserDataDir(), 'wechat-bridge', name);
export const getOpenMessagesFile = () => getFile('open-messages.json');
export const getReceivedMessagesFile = () => getFile('received-messages.json');
const getSyncFile = (accountId: string) => getFile(`sync-${normalizeAccountId(accountId)}.json`);

/** Safe as part of a file name. */
export const normalizeAccountId = (botId: string) => botId.replace(/[^\w-]/g, '-');

export function readWechatConfig(): WechatConfig | null {
  const { accountId, botId, baseUrl, userId, enabled } =
    readStateFile(getFile('config.json'), isRecord) ?? {};
  if (!isText(accountId) || !isText(botId) || !isText(baseUrl)) return null;
  return {
    accountId,
    botId,
    baseUrl,
    ...(isText(userId) && { userId }),
    enabled: enabled === true,
  };
}

export function writeWechatConfig(config: WechatConfig): WechatConfig {
  replaceFileSync(getFile('config.json'), JSON.stringify(config, null, 2));
  return config;
}

export function setWechatConfigEnabled(enabled: boolean): void {
  const config = readWechatConfig();
  if (config) writeWechatConfig({ ...config, enabled });
}

export const readWechatToken = () => readAppSecret(getSecretRoot(), WECHAT_APP_ID, BOT_TOKEN_KEY);

export const writeWechatToken = (token: string) =>
  writeAppSecret(getSecretRoot(), WECHAT_APP_ID, BOT_TOKEN_KEY, token);

export const deleteWechatToken = () =>
  deleteAppSecret(getSecretRoot(), WECHAT_APP_ID, BOT_TOKEN_KEY);

/** The saved login with its token, if both exist. */
export function resolveRuntimeFromDisk(): WechatRuntimeConfig | undefined {
  const config = readWechatConfig();
  const botToken = config && readWechatToken();
  return config && botToken ? { ...config, botToken } : undefined;
}

export function readSyncBuf(accountId: string): string {
  const buffer = readStateFile(getSyncFile(accountId), isRecord)?.get_updates_buf;
  return isText(buffer) ? buffer : '';
}

export const writeSyncBuf = (accountId: string, buffer: string) =>
  replaceFileSync(getSyncFile(accountId), JSON.stringify({ get_updates_buf: buffer }));
