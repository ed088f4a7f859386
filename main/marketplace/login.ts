// Signs the publisher in by a code sent to an e-mail address or a phone, and links an address.
import type { MarketplaceCalls, ServiceFailure } from '../../contracts/ipc/marketplace.ts';
import type { MarketPublisher } from '../../contracts/marketplace/records.ts';
import { isRecord, isText, textOrUndefined } from '../../contracts/records.ts';
import {
  forAccount,
  getDeviceId,
  isSameService,
  loadConfig,
  type MarketplaceConfig,
  updateConfig,
} from './config.ts';
import { jsonRequest, marketFetch, NOT_A_MARKETPLACE } from './market-fetch.ts';

type Reply<Name extends string> = Promise<
  ReturnType<MarketplaceCalls[`marketplace:auth:${Name}` & keyof MarketplaceCalls]>
>;

interface LoginResponse {
  ok: true;
  /** The configuration that the request was sent with. */
  config: MarketplaceConfig;
  body: { token?: unknown; publisher?: MarketPublisher; is_new?: unknown; merged?: unknown };
}

const notAuthenticated = { ...refuse('not authenticated', 'E_UNAUTHORIZED'), status: 401 };

export async function sendCode(email: string): Reply<'send-code'> {
  if (!isEmail(email)) return { ok: false, error: 'invalid email' };
  const response = await post('send-code', { email, device_id: getDeviceId() });
  return response.ok ? { ok: true } : { ok: false, error: response.error };
}

export async function verify(email: string, code: string, username?: string): Reply<'verify'> {
  if (typeof email !== 'string' || typeof code !== 'string') {
    return { ok: false, error: 'invalid params' };
  }
  const body = { email, code, device_id: getDeviceId(), username: textOrUndefined(username) };
  const response = await post('verify', body);
  if (!response.ok) return { ok: false, error: response.error };
  if (isText(response.body.token)) storeAccount(response, { email });
  return { ok: true, publisher: response.body.publisher };
}

export async function sendBindCode(email: string): Reply<'bind-email-send-code'> {
  if (!isEmail(email)) return refuse('invalid email', 'E_INVALID_EMAIL');
  const { bearer_token } = loadConfig();
  if (!bearer_token) return notAuthenticated;
  const response = await post('bind-email/send-code', { email: email.trim() }, bearer_token);
  return response.ok ? { ok: true } : response;
}

/** If the address belongs to an older account, the service merges both and responds with that one. */
export async function verifyBindCode(email: string, code: string): Reply<'bind-email-verify'> {
  if (!isEmail(email) || !trimmed(code)) return refuse('invalid params', 'E_MISSING_FIELDS');
  const { bearer_token } = loadConfig();
  if (!bearer_token) return notAuthenticated;
  const body = { email: email.trim(), code: code.trim() };
  const response = await post('bind-email/verify', body, bearer_token);
  if (!response.ok) return response;
  storeAccount(response, { email: body.email, takesDisplayName: true });
  return { ok: true, merged: response.body.merged === true, publisher: response.body.publisher };
}

export async function getCaptcha(): Reply<'captcha'> {
  const result = await marketFetch(loadConfig().base_url, '/api/auth/captcha');
  const { enabled, captchaId, image } = result.ok && isRecord(result.body) ? result.body : {};
  return {
    ok: true,
    enabled: enabled === true,
    ...(typeof captchaId === 'string' && { captchaId }),
    ...(typeof image === 'string' && { image }),
  };
}

export async function sendSms(
  phone: string,
  captchaId?: string,
  captchaCode?: string,
): Reply<'send-sms'> {
  if (!trimmed(phone)) return refuse('invalid phone', 'E_INVALID_PHONE');
  const response = await post('send-sms', {
    phone: phone.trim(),
    device_id: getDeviceId(),
    captchaId: textOrUndefined(captchaId),
    captchaCode: textOrUndefined(captchaCode),
  });
  return response.ok ? { ok: true } : response;
}

export async function verifySms(
  phone: string,
  code: string,
  username?: string,
): Reply<'verify-sms'> {
  if (!trimmed(phone) || !trimmed(code)) return refuse('invalid params', 'E_INVALID_PHONE');
  const response = await post('verify-sms', {
    phone: phone.trim(),
    code: code.trim(),
    device_id: getDeviceId(),
    username: trimmed(username),
  });
  if (!response.ok) return response;
  if (isText(response.body.token)) storeAccount(response, {});
  return { ok: true, is_new: response.body.is_new === true, publisher: response.body.publisher };
}

export async function getBindingStatus(): Reply<'binding-status'> {
  const { base_url, bearer_token, email } = loadConfig();
  const result = await marketFetch(base_url, '/api/auth/binding', { authToken: bearer_token });
  if (!result.ok) return { ok: true, bound: bearer_token !== '', email, can_rebind: true };
  return { ok: true, bound: false, ...(isRecord(result.body) && result.body) };
}

export async function checkUsername(username: string): Reply<'check-username'> {
  const name = trimmed(username);
  if (!name) return { ok: false, available: false };
  const path = `/api/auth/check-username?username=${encodeURIComponent(name)}`;
  const result = await marketFetch(loadConfig().base_url, path);
  if (!result.ok) return { ok: false, error: result.error };
  return isRecord(result.body)
    ? { ok: true, ...result.body }
    : { ok: false, error: NOT_A_MARKETPLACE };
}

async function post(
  name: string,
  body: object,
  authToken?: string,
): Promise<LoginResponse | ServiceFailure> {
  const config = loadConfig();
  const request = jsonRequest('POST', body, authToken);
  const result = await marketFetch(config.base_url, `/api/auth/${name}`, request);
  const { status } = result;
  if (!result.ok) return { ok: false, error: result.error, code: result.code, status };
  if (!isRecord(result.body)) return { ok: false, error: NOT_A_MARKETPLACE, status };
  return { ok: true, config, body: result.body };
}

/** A display name chosen on this desktop survives a new login to the same account. */
function storeAccount(
  { config, body: { token, publisher } }: LoginResponse,
  { email, takesDisplayName }: { email?: string; takesDisplayName?: boolean },
): void {
  updateConfig((current) => {
    if (!isSameService(current.base_url, config.base_url)) {
      throw new Error('The marketplace address changed during the login');
    }
    const kept = forAccount(current, publisher?.username);
    const names = [kept.user_display_name, publisher?.display_name];
    return {
      ...kept,
      bearer_token: isText(token) ? token : kept.bearer_token,
      email: publisher?.email ?? email ?? kept.email,
      phone_masked: publisher?.phone_masked ?? kept.phone_masked,
      user_display_name: (takesDisplayName ? names.reverse() : names).find(isText) ?? '',
      username: publisher?.username || kept.username,
    };
  });
}

function refuse(error: string, code: string): ServiceFailure {
  return { ok: false, error, code };
}

const isEmail = (value: unknown) => typeof value === 'string' && value.includes('@');
const trimmed = (value: unknown) => textOrUndefined(textOrUndefined(value)?.trim());
