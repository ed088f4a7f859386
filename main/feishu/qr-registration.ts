// Creates a bot for the user who scans a QR code, with the accounts service's device-code flow.
import { rememberAppOwner } from '@kivostrell/feishu-bridge';
import type {
  FeishuQrBeginResult,
  FeishuQrDomain,
  FeishuQrPollRequest,
  FeishuQrPollResult,
} from '../../contracts/ipc/feishu.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { proxiedFetch } from '../core/network.ts';
import { getOwnerCacheFile, getServiceOrigin, toDomain } from './config.ts';

interface RegistrationReply {
  supported_auth_methods?: string[];
  device_code?: string;
  verification_uri?: string;
  verification_uri_complete?: string;
  user_code?: string;
  interval?: number;
  expires_in?: number;
  client_id?: string;
  client_secret?: string;
  user_info?: { open_id?: string; tenant_brand?: string };
  error?: string;
  error_description?: string;
}

const DEFAULT_INTERVAL_SEC = 5;
const REQUEST_TIMEOUT_MS = 15_000;

/** Always begins at Feishu; the poll moves to Lark once the user's tenant is known. */
export async function beginQrRegistration(domain: unknown): Promise<FeishuQrBeginResult> {
  const { supported_auth_methods: methods } = await post('feishu', { action: 'init' });
  if (!methods?.includes('client_secret')) {
    throw new Error('current Feishu registration endpoint does not support client_secret auth');
  }
  const reply = await post('feishu', {
    action: 'begin',
    archetype: 'PersonalAgent',
    auth_method: 'client_secret',
    request_user_info: 'open_id',
  });
  const address = URL.parse(reply.verification_uri_complete ?? '');
  if (!address || !reply.device_code || !reply.verification_uri || !reply.user_code) {
    throw new Error(reply.error_description || reply.error || 'invalid registration response');
  }
  address.searchParams.set('from', 'onboard');
  return {
    ok: true,
    deviceCode: reply.device_code,
    verificationUri: reply.verification_uri,
    verificationUriComplete: address.href,
    userCode: reply.user_code,
    intervalSec: reply.interval || DEFAULT_INTERVAL_SEC,
    expiresAt: Date.now() + (reply.expires_in || 600) * 1000,
    domain: toDomain(domain),
    pollDomain: 'feishu',
  };
}

/** Makes one request. Nothing is kept of a new bot that `confirm` refuses. */
export async function pollQrRegistration(
  request: FeishuQrPollRequest,
  confirm?: (botAppId: string) => Promise<boolean>,
): Promise<FeishuQrPollResult> {
  const requested = toDomain(request.domain);
  const pollDomain = toDomain(request.pollDomain, requested);
  const intervalSec = Math.max(Number(request.intervalSec), 0) || DEFAULT_INTERVAL_SEC;
  let reply: RegistrationReply;
  try {
    if (!isText(request.deviceCode)) throw new Error('missing device code');
    reply = await post(pollDomain, { action: 'poll', device_code: request.deviceCode });
  } catch (error) {
    return { ok: false, status: 'error', error: messageOf(error), domain: requested };
  }

  const { client_id: appId, client_secret: appSecret, user_info: user, error } = reply;
  const domain = toDomain(user?.tenant_brand, requested);
  const pending = { ok: true, status: 'pending', domain, pollDomain, intervalSec } as const;
  if (user?.tenant_brand === 'lark' && pollDomain !== 'lark') {
    return { ...pending, pollDomain: 'lark' };
  }
  if (appId && appSecret) {
    if (confirm && !(await confirm(appId))) {
      return { ok: false, status: 'denied', error: 'the user did not allow this bot', domain };
    }
    const openId = user?.open_id;
    // A new bot may lack the scope for looking its owner up.
    if (openId) rememberAppOwner(appId, openId, getOwnerCacheFile());
    return { ok: true, status: 'success', appId, appSecret, domain, ...(openId && { openId }) };
  }
  if (!error || error === 'authorization_pending') return pending;
  if (error === 'slow_down') return { ...pending, intervalSec: intervalSec + 5 };
  if (error === 'access_denied') {
    return { ok: false, status: 'denied', error: 'authorization denied', domain };
  }
  if (error === 'expired_token') {
    return { ok: false, status: 'expired', error: 'QR session expired', domain };
  }
  const description = reply.error_description || error;
  return { ok: false, status: 'error', error: description, domain, intervalSec };
}

async function post(
  domain: FeishuQrDomain,
  fields: Record<string, string>,
): Promise<RegistrationReply> {
  const url = `${getServiceOrigin(domain, 'ACCOUNTS')}/oauth/v1/app/registration`;
  const response = await proxiedFetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams(fields).toString(),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  // "Still waiting" comes with HTTP 400, like the flow's real errors.
  const reply: unknown = await response.json().catch(() => undefined);
  if (isRecord(reply) && (response.ok || reply.error)) return reply;
  throw new Error(`the registration service answered with HTTP ${response.status}`);
}
