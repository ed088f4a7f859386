// Saving, testing and starting the Feishu/Lark bot. A secret passes through here, and stays nowhere.
import type { FeishuQrDomain } from '../../../contracts/ipc/feishu.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { t } from '../../store/translate.ts';
import { refreshAccount, succeed } from './bots.ts';
import type { QrCode, QrFlow } from './qr-login.ts';

export interface FeishuForm {
  appId: string;
  domain: FeishuQrDomain;
  /** What the user has typed; empty to keep the stored one. */
  secret: string;
  hasSecret: boolean;
}

/** Older versions kept the config only under these keys. Now they mirror the main process's. */
const FEISHU_APP_ID_KEY = 'feishu-app-id';
const FEISHU_DOMAIN_KEY = 'feishu-domain';
const FEISHU_ENABLED_KEY = 'feishu-enabled';
const accountId = 'default';

const api = () => desktopAPI()?.feishu;
const loadSaved = () => succeed(api()?.configLoad?.());

export async function loadForm(): Promise<FeishuForm> {
  const { config: saved, hasSecret } = await loadSaved();
  const config = saved ?? (await adoptOlderConfig());
  if (config) {
    localStorage.setItem(FEISHU_APP_ID_KEY, config.appId);
    localStorage.setItem(FEISHU_DOMAIN_KEY, config.domain);
    localStorage.setItem(FEISHU_ENABLED_KEY, String(config.enabled));
  }
  await refreshAccount('feishu');
  return { appId: config?.appId ?? '', domain: config?.domain ?? 'feishu', secret: '', hasSecret };
}

async function adoptOlderConfig() {
  const appId = localStorage.getItem(FEISHU_APP_ID_KEY);
  if (!appId) return undefined;
  const domain = localStorage.getItem(FEISHU_DOMAIN_KEY) ?? 'feishu';
  const enabled = localStorage.getItem(FEISHU_ENABLED_KEY) === 'true';
  return (await succeed(api()?.configSave?.({ accountId, appId, domain, enabled }))).config;
}

/** Leaves `enabled` as the last start or stop has set it. */
export async function saveForm(form: FeishuForm): Promise<void> {
  const { config } = await loadSaved();
  const appId = form.appId.trim() || config?.appId;
  if (!appId) throw new Error(t('im.appIdRequired'));
  await store({ appId, domain: form.domain, enabled: !!config?.enabled }, form.secret.trim());
}

async function store(bot: { appId: string; domain: string; enabled: boolean }, secret: string) {
  if (secret) await succeed(api()?.secretWrite?.('app-secret', secret));
  await succeed(api()?.configSave?.({ accountId, ...bot }));
}

async function readCredentials({ appId, domain, secret }: FeishuForm) {
  if (!appId.trim()) throw new Error(t('im.appIdRequired'));
  const appSecret = secret.trim() || (await succeed(api()?.secretLoad?.('app-secret'))).value;
  if (!appSecret) throw new Error(t('im.secretRequired'));
  return { appId: appId.trim(), appSecret, domain };
}

/** Saves nothing. */
export const testForm = async (form: FeishuForm) =>
  succeed(api()?.testConnection?.(await readCredentials(form)));

export async function startSavedBot(): Promise<void> {
  await succeed(api()?.start?.({ accountId, ...(await readCredentials(await loadForm())) }));
}

type FeishuCode = QrCode & { deviceCode: string; domain: string; pollDomain: string };

export const createQrFlow = (domain: FeishuQrDomain): QrFlow<FeishuCode> => ({
  async begin() {
    const reply = await succeed(api()?.qrBegin?.({ domain }));
    return { ...reply, qrUrl: reply.verificationUriComplete };
  },
  async poll(code, signal) {
    const reply = await api()?.qrPoll?.(code);
    signal.throwIfAborted();
    if (reply?.status === 'denied') throw new Error(t('im.qrDenied'));
    if (reply?.status === 'expired') throw new Error(t('im.qrExpired'));
    if (!reply?.ok) throw new Error(reply?.error || 'QR registration failed');
    if (reply.status === 'pending') return { ...code, ...reply };
    await store({ appId: reply.appId, domain: reply.domain, enabled: true }, reply.appSecret);
    return undefined;
  },
});
