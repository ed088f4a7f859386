import {
  type FeishuRuntimeConfig,
  type FeishuSecretKey,
  SECRET_KEYS,
} from '../../contracts/ipc/feishu.ts';
import { isOneOf, isText } from '../../contracts/records.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import {
  DEFAULT_ACCOUNT_ID,
  deleteFeishuSecret,
  type FeishuCredentials,
  readFeishuConfig,
  readFeishuSecret,
  toDomain,
  writeFeishuConfig,
  writeFeishuSecret,
} from './config.ts';
import { getFeishuSupervisor } from './current-bot.ts';
import { createLarkWSClient } from './lark/ws-adapter.ts';
import { beginQrRegistration, pollQrRegistration } from './qr-registration.ts';

export function registerFeishuIPC(): void {
  const supervisor = getFeishuSupervisor();
  handle('feishu:start', (runtime) => supervisor.start(readRuntime(runtime)));
  handle('feishu:auto-start', () => supervisor.autoStart());
  handle('feishu:stop', async () => {
    await supervisor.stop();
    return { ok: true };
  });
  handleOrReject('feishu:status', () => supervisor.status);
  handle('feishu:test-connection', async (credentials) => {
    await testConnection(readRuntime(credentials));
    return { ok: true };
  });

  handle('feishu:config-load', () => ({
    ok: true,
    config: readFeishuConfig(),
    hasSecret: !!readFeishuSecret('app-secret'),
  }));
  handle('feishu:config-save', (config) => ({
    ok: true,
    config: writeFeishuConfig({ ...readBot(config), enabled: config.enabled === true }),
  }));

  handle('feishu:qr-begin', (request) => beginQrRegistration(request?.domain));
  handleOrReject('feishu:qr-poll', (request) => pollQrRegistration(request ?? {}));

  handle('feishu:secret-write', (key, value) => {
    if (typeof value !== 'string') throw new Error('INVALID_SECRET: a secret is a text');
    writeFeishuSecret(readKey(key), value);
    return { ok: true };
  });
  handle('feishu:secret-load', (key) => ({ ok: true, value: readFeishuSecret(readKey(key)) }));
  handle('feishu:secret-delete', (key) => {
    deleteFeishuSecret(readKey(key));
    return { ok: true };
  });
}

async function testConnection(credentials: FeishuCredentials): Promise<void> {
  const probe = createLarkWSClient(credentials);
  try {
    await probe.connect(new AbortController().signal);
  } finally {
    probe.disconnect();
  }
}

function readBot(given: { accountId?: unknown; appId?: unknown; domain?: unknown } | undefined) {
  const appId = isText(given?.appId) && given.appId.trim();
  if (!appId) throw new Error('missing appId');
  const accountId = isText(given?.accountId) ? given.accountId : DEFAULT_ACCOUNT_ID;
  return { accountId, appId, domain: toDomain(given?.domain) };
}

function readRuntime(given: FeishuCredentials): FeishuRuntimeConfig {
  const bot = readBot(given);
  if (!isText(given.appSecret)) throw new Error('feishu app secret missing');
  return { ...bot, appSecret: given.appSecret };
}

function readKey(key: unknown): FeishuSecretKey {
  if (!isOneOf(SECRET_KEYS, key)) throw new Error('invalid key');
  return key;
}
