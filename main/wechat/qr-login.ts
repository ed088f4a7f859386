// Logs a bot in: the user scans a code with their phone and confirms there.
import { randomUUID } from 'node:crypto';
import type { WechatQrBeginResult, WechatQrPollResult } from '../../contracts/ipc/wechat.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { normalizeAccountId, writeWechatConfig, writeWechatToken } from './config.ts';
import {
  apiGetJson,
  getDefaultBaseUrl,
  isTimeout,
  QR_STATUS_TIMEOUT_MS,
  QR_TTL_MS,
} from './wire.ts';

interface WechatQrSession {
  qrcode: string;
  currentBaseUrl: string;
  expiresAt: number;
}

const qrSessions = new Map<string, WechatQrSession>();

export const qrFailure = (error: string) => ({ ok: false, status: 'error', error }) as const;
const pending = (scanned: boolean) =>
  ({ ok: true, status: 'pending', scanned, intervalSec: 1 }) as const;
const EXPIRED = { ok: false, status: 'expired', error: 'QR session expired' } as const;

export async function beginWechatQr(): Promise<WechatQrBeginResult> {
  const currentBaseUrl = getDefaultBaseUrl();
  const reply = await apiGetJson(currentBaseUrl, 'ilink/bot/get_bot_qrcode?bot_type=3');
  const { qrcode, qrcode_img_content: qrUrl } = reply;
  if (!isText(qrcode) || !isText(qrUrl)) throw new Error('invalid wechat QR response');
  const sessionKey = randomUUID();
  const expiresAt = Date.now() + QR_TTL_MS;
  qrSessions.set(sessionKey, { qrcode, currentBaseUrl, expiresAt });
  return { ok: true, sessionKey, qrUrl, expiresAt, intervalSec: 1 };
}

export async function pollWechatQr(sessionKey = ''): Promise<WechatQrPollResult> {
  const session = qrSessions.get(sessionKey);
  if (!session) return qrFailure('QR session not found');
  const reply = Date.now() > session.expiresAt ? { status: 'expired' } : await askStatus(session);
  const status = reply.status || 'wait';
  if (status === 'wait' || status === 'scaned') return pending(status === 'scaned');
  if (status === 'scaned_but_redirect' && isText(reply.redirect_host)) {
    session.currentBaseUrl = `https://${reply.redirect_host}`;
    return pending(true);
  }
  if (status !== 'expired' && status !== 'confirmed') {
    return qrFailure(`unexpected QR status: ${status}`);
  }
  qrSessions.delete(sessionKey);
  return status === 'expired' ? EXPIRED : storeLogin(reply, session);
}

/** A failed request counts as "still waiting". */
function askStatus({ qrcode, currentBaseUrl }: WechatQrSession): Promise<Record<string, unknown>> {
  const path = `ilink/bot/get_qrcode_status?qrcode=${encodeURIComponent(qrcode)}`;
  return apiGetJson(currentBaseUrl, path, QR_STATUS_TIMEOUT_MS).catch((error) => {
    if (!isTimeout(error)) console.warn('[wechat-bridge] QR poll retry:', messageOf(error));
    return {};
  });
}

function storeLogin(reply: Record<string, unknown>, session: WechatQrSession): WechatQrPollResult {
  const { bot_token: token, ilink_bot_id: botId, ilink_user_id: userId, baseurl } = reply;
  if (!isText(token) || !isText(botId)) return qrFailure('confirmed but missing token or bot id');
  writeWechatToken(token);
  const config = writeWechatConfig({
    accountId: normalizeAccountId(botId),
    botId,
    baseUrl: isText(baseurl) ? baseurl : session.currentBaseUrl,
    ...(isText(userId) && { userId }),
    enabled: true,
  });
  return { ok: true, status: 'success', config };
}
