// The bot API's addresses, headers, type numbers, inbound fields and media transfer.
// Everything in this file has run only against our fake, never against the real service.
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import { WECHAT_LOGIN_EXPIRED } from '../../contracts/ipc/wechat.ts';
import { isRecord } from '../../contracts/records.ts';
import { type HttpRequest, proxiedFetch } from '../core/network.ts';
import { toSecureOrigin } from '../core/service-addresses.ts';

export const WECHAT_ITEM_TEXT = 1;
export const WECHAT_ITEM_IMAGE = 2;
export const WECHAT_ITEM_FILE = 4;
export const WECHAT_ITEM_VIDEO = 5;
export const WECHAT_MEDIA_IMAGE = 1;
export const WECHAT_MEDIA_VIDEO = 2;
export const WECHAT_MEDIA_FILE = 3;
/** The `message_type` of what the bot itself has sent. */
export const WECHAT_MESSAGE_FROM_BOT = 2;

/** How long the service holds a poll that has no messages. */
export const LONG_POLL_TIMEOUT_MS = 35_000;
export const QR_STATUS_TIMEOUT_MS = 35_000;
export const QR_TTL_MS = 5 * 60_000;
export const TEXT_CHUNK_LIMIT_BYTES = 3500;
/** Media is encrypted in memory. */
export const MAX_MEDIA_BYTES = 100 * 1024 * 1024;

const REQUEST_TIMEOUT_MS = 15_000;
const TRANSFER_TIMEOUT_MS = 300_000;
const MEDIA_CIPHER = 'aes-128-ecb';
const LOGIN_EXPIRED = -14;
/** Failures to connect: such a request cannot have arrived. */
const UNREACHABLE_CODES = [
  ...['ENOTFOUND', 'EAI_AGAIN', 'ENETDOWN', 'ENETUNREACH', 'EHOSTUNREACH', 'EADDRNOTAVAIL'],
  ...['ECONNREFUSED', 'UND_ERR_CONNECT_TIMEOUT'],
];

export const getDefaultBaseUrl = () =>
  process.env.KIVOSTRELL_WECHAT_API || 'https://ilinkai.weixin.qq.com';
const getMediaBaseUrl = () =>
  process.env.KIVOSTRELL_WECHAT_CDN || 'https://novac2c.cdn.weixin.qq.com/c2c';

export interface WechatLogin {
  baseUrl: string;
  botToken: string;
}

interface WechatMedia {
  encrypt_query_param?: string;
  aes_key?: string;
}

export interface WechatItem {
  text_item?: { text?: string };
  /** `text` is the service's transcript. */
  voice_item?: { text?: string };
  image_item?: { media?: WechatMedia };
  video_item?: { media?: WechatMedia };
  file_item?: { media?: WechatMedia; file_name?: string };
}

export interface WechatUpdateMessage {
  message_id?: number | string;
  message_type?: number;
  from_user_id?: string;
  context_token?: string;
  item_list?: WechatItem[];
}

interface UploadedWechatFile {
  downloadEncryptedQueryParam: string;
  /** In hexadecimal. */
  aeskey: string;
  fileSize: number;
  fileSizeCiphertext: number;
}

export class LoginExpiredError extends Error {
  constructor() {
    super(WECHAT_LOGIN_EXPIRED);
  }
}

/** The service's own gateway cannot reach it, as in an outage or during maintenance. */
export class ServiceDownError extends Error {}

export const isTimeout = (error: unknown) => (error as Error | undefined)?.name === 'TimeoutError';

export function isUnreachable(error: unknown): boolean {
  const cause =
    error instanceof Error ? (error.cause as NodeJS.ErrnoException | undefined) : undefined;
  return UNREACHABLE_CODES.includes(cause?.code ?? '');
}

/** Throws for a refusal too, which the service answers with HTTP 200. */
export async function apiPostJson<Reply>(
  { baseUrl, botToken }: WechatLogin,
  endpoint: string,
  body: object,
  { timeoutMs = REQUEST_TIMEOUT_MS, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<Partial<Reply>> {
  const response = await request(baseUrl, `ilink/bot/${endpoint}`, timeoutMs, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Authorization: `Bearer ${botToken}`,
      AuthorizationType: 'ilink_bot_token',
      'X-WECHAT-UIN': btoa(String(randomBytes(4).readUInt32BE())),
    },
    body: JSON.stringify(body),
    signal,
  });
  const reply = await readJson(response);
  if (reply.errcode === LOGIN_EXPIRED) throw new LoginExpiredError();
  const code = reply.ret || reply.errcode;
  if (code) throw new Error(String(reply.errmsg || `wechat ${endpoint} failed: ret=${code}`));
  return reply as Partial<Reply>;
}

export const apiGetJson = async (baseUrl: string, path: string, timeoutMs = REQUEST_TIMEOUT_MS) =>
  readJson(await request(baseUrl, path, timeoutMs));

export async function uploadWechatMedia(
  login: WechatLogin,
  { to, content, mediaType }: { to: string; content: Buffer; mediaType: number },
): Promise<UploadedWechatFile> {
  const key = randomBytes(16);
  const cipher = createCipheriv(MEDIA_CIPHER, key, null);
  const encrypted = Buffer.concat([cipher.update(content), cipher.final()]);
  const aeskey = key.toString('hex');
  const filekey = randomBytes(16).toString('hex');
  const { upload_param } = await apiPostJson<{ upload_param: string }>(login, 'getuploadurl', {
    filekey,
    media_type: mediaType,
    to_user_id: to,
    rawsize: content.length,
    rawfilemd5: createHash('md5').update(content).digest('hex'),
    filesize: encrypted.length,
    no_need_thumb: true,
    aeskey,
  });
  if (!upload_param) throw new Error('wechat did not grant the upload');
  const query = new URLSearchParams({ encrypted_query_param: upload_param, filekey });
  const response = await request(getMediaBaseUrl(), `upload?${query}`, TRANSFER_TIMEOUT_MS, {
    method: 'POST',
    headers: { 'Content-Type': 'application/octet-stream' },
    body: encrypted,
  });
  await response.body?.cancel();
  const downloadEncryptedQueryParam = response.headers.get('x-encrypted-param');
  if (!downloadEncryptedQueryParam) throw new Error('wechat did not confirm the upload');
  const sizes = { fileSize: content.length, fileSizeCiphertext: encrypted.length };
  return { downloadEncryptedQueryParam, aeskey, ...sizes };
}

export async function downloadWechatMedia(media: WechatMedia | undefined): Promise<Buffer> {
  if (!media?.encrypt_query_param || !media.aes_key) throw new Error('the message has no media');
  const query = new URLSearchParams({ encrypted_query_param: media.encrypt_query_param });
  const response = await request(getMediaBaseUrl(), `download?${query}`, TRANSFER_TIMEOUT_MS);
  // The key is either the 16 bytes themselves or their hexadecimal text.
  const given = Buffer.from(media.aes_key, 'base64');
  const key = given.length === 16 ? given : Buffer.from(given.toString(), 'hex');
  const decipher = createDecipheriv(MEDIA_CIPHER, key, null);
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > MAX_MEDIA_BYTES) throw new Error('the file is larger than 100 MB');
    chunks.push(decipher.update(chunk));
  }
  return Buffer.concat([...chunks, decipher.final()]);
}

async function request(
  baseUrl: string,
  path: string,
  timeoutMs: number,
  init: HttpRequest = { headers: {} },
) {
  if (!toSecureOrigin(baseUrl)) {
    throw new Error('INVALID_ADDRESS: a WeChat address must use HTTPS, except on loopback');
  }
  const timeout = AbortSignal.timeout(timeoutMs);
  const response = await proxiedFetch(`${withoutEndSlashes(baseUrl)}/${path}`, {
    ...init,
    signal: init.signal ? AbortSignal.any([init.signal, timeout]) : timeout,
  });
  if (response.ok) return response;
  await response.body?.cancel();
  const isDown = response.status === 502 || response.status === 503;
  throw new (isDown ? ServiceDownError : Error)(`wechat answered with HTTP ${response.status}`);
}

/** The parser's own error would quote the reply, which may hold a token. */
async function readJson(response: Response): Promise<Record<string, unknown>> {
  const text = (await response.text()) || '{}';
  // Message ids have 64 bits: as numbers, neighbouring ones would round to the same value.
  const keepIds = (key: string, value: unknown, context?: { source?: string }) =>
    key === 'message_id' && typeof value === 'number' ? context?.source : value;
  try {
    const reply: unknown = JSON.parse(text, keepIds);
    if (isRecord(reply)) return reply;
  } catch {}
  throw new Error('wechat sent an unreadable reply');
}
