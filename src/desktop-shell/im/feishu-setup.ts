// Saving, testing and starting the Feishu/Lark bot. A secret passes through here, and stays nowhere.
import type { FeishuQrDomain } from '../../../contracts/ipc/feishu.ts';
import { mirrorFeishuConfig, readMirroredFeishuConfig } from '../../bridge/feishu-config-mirror.ts';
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

const accountId = 'default';

const api = () => desktopAPI()?.feishu;
const loadSaved = () => succeed(api()?.configLoad?.());

export async function loadForm(): Promise<FeishuForm> {
  const { config: saved, hasSecret } = await loadSaved();
  const config = saved ?? (await adoptOlderConfig());
  if (config) mirrorFeishuConfig(config);
  await refreshAccount('feishu');
  return { appId: config?.appId ?? '', domain: config?.domain ?? 'feishu', secret: '', hasSecret };
}

async function adoptOlderConfig() {
  const older = readMirroredFeishuConfig();
  return older && (await succeed(api()?.configSave?.(older))).config;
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
