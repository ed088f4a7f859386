// The client of the official account service. No operation rejects: callers branch on the result.
import type { OfficialRequestInput, OfficialResponse } from '../../contracts/ipc/official.ts';
import { parseJson, pickTexts } from '../../contracts/markers/grammar.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, textOf } from '../../contracts/records.ts';
import { desktopAPI } from '../desktop-api.ts';
import { getOfficialOrigin } from './official-route.ts';

export interface OfficialDevice {
  /** The service's number for this binding. */
  id: number;
  deviceId: string;
  name: string;
  boundAt: string;
  lastSeenAt: string;
  isCurrent: boolean;
}

/** Counted in model tokens, over a 24-hour window that starts with the first model call. */
export interface OfficialQuota {
  used: number;
  limit: number;
  remaining: number;
  /** Unix time in seconds. */
  resetAt: number | null;
  started: boolean;
}

export interface CaptchaResult {
  enabled: boolean;
  captchaId?: string;
  /** A data URI. */
  image?: string;
}

export interface MeResult {
  phoneMasked: string;
  devices: OfficialDevice[];
  quota: OfficialQuota;
}

export interface OfficialApiErr {
  ok: false;
  /** 0 when there was no HTTP response. */
  status: number;
  code: string;
  message?: string;
  retryAfterSec?: number;
  devices?: OfficialDevice[];
}

type OfficialApiResult<Data> = { ok: true; status: number; data: Data } | OfficialApiErr;
type Body = Record<string, unknown>;

const emptyQuota: OfficialQuota = {
  used: 0,
  limit: 0,
  remaining: 0,
  resetAt: null,
  started: false,
};

const numberOf = (value: unknown) => (typeof value === 'number' ? value : 0);
const devicesOf = ({ devices }: Body): OfficialDevice[] => (Array.isArray(devices) ? devices : []);

export const officialGetCaptcha = (base: string) =>
  request<CaptchaResult>({ base, method: 'GET', path: '/captcha' }, (body) => ({
    enabled: body.enabled === true,
    ...pickTexts(body, 'captchaId', 'image'),
  }));

export function officialSendCode(base: string, phone: string, captchaId = '', captchaCode = '') {
  const body = { phone, ...(captchaId && { captchaId }), ...(captchaCode && { captchaCode }) };
  return request({ base, method: 'POST', path: '/send-code', body }, ({ ttlSec }) => ({
    ttlSec: numberOf(ttlSec),
  }));
}

export const officialVerifyCode = (
  base: string,
  body: { phone: string; code: string; deviceId: string; deviceName?: string },
) =>
  request({ base, method: 'POST', path: '/verify-code', body }, ({ token }) => ({
    token: textOf(token),
  }));

export const officialMe = (base: string, token: string) =>
  request<MeResult>({ base, method: 'GET', path: '/me', token }, (body) => ({
    phoneMasked: textOf(body.phoneMasked),
    devices: devicesOf(body),
    quota: { ...emptyQuota, ...(isRecord(body.quota) && body.quota) },
  }));

export const officialUnbindDevice = (base: string, token: string, id: number) =>
  request({ base, method: 'POST', path: `/devices/${id}/unbind`, token }, (body) => ({
    devices: devicesOf(body),
  }));

/** An empty `base` stands for the official host's own login endpoint. */
async function request<Data>(
  input: OfficialRequestInput,
  shape: (body: Body) => Data,
): Promise<OfficialApiResult<Data>> {
  const response = await passThrough({
    ...input,
    base: input.base || `${getOfficialOrigin()}/token`,
  });
  if (!response.ok) return { ok: false, status: 0, ...response.error };
  const { status, text } = response.data;
  const parsed = parseJson(text);
  const body = isRecord(parsed) ? parsed : undefined;
  if (status >= 200 && status < 300) {
    if (body) return { ok: true, status, data: shape(body) };
    const message = `non-JSON 2xx body (${new TextEncoder().encode(text).length} bytes)`;
    return { ok: false, status, code: 'BAD_RESPONSE', message };
  }
  return {
    ok: false,
    status,
    code: textOf(body?.error) || `HTTP_${status}`,
    message: textOf(body?.message),
    retryAfterSec: numberOf(body?.retryAfterSec),
    devices: devicesOf(body ?? {}),
  };
}

async function passThrough(input: OfficialRequestInput): Promise<OfficialResponse> {
  try {
    const response = await desktopAPI()?.officialRequest?.(input);
    if (!response) throw new Error('official bridge unavailable (not inside the desktop shell)');
    return response;
  } catch (error) {
    return { ok: false, error: { code: 'NETWORK', message: messageOf(error) } };
  }
}
