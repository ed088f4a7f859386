import {
  extractLarkApiCode,
  extractLarkApiMessage,
  formatLarkError,
  type LarkClient,
  type LarkRequest,
} from '@kivostrell/feishu-bridge';
import { isRecord } from '../../../contracts/records.ts';
import { type Lazy, lazy } from '../../core/lazy.ts';
import { type FeishuCredentials, getServiceOrigin } from '../config.ts';
import { larkSdk, SDK_SOURCE, silentLogger } from './sdk.ts';

const TRANSFER_TIMEOUT_MS = 300_000;
const MAX_DOWNLOAD_BYTES = 100 * 1024 * 1024;
/** Also the code of a tenant token that the platform no longer accepts. */
export const TENANT_TOKEN_REFUSED = 99991663;

/** Replaces the SDK's errors, which carry the request with its secret and token. */
class LarkApiError extends Error {
  readonly code: number | undefined;
  readonly msg: string | undefined;
  readonly status: number | undefined;

  constructor(cause: unknown) {
    super(formatLarkError(cause));
    this.code = extractLarkApiCode(cause);
    this.msg = extractLarkApiMessage(cause);
    this.status = httpStatusOf(cause);
  }
}

export function httpStatusOf(error: unknown): number | undefined {
  const failure = error as { status?: number; response?: { status?: number } } | undefined;
  return failure?.status ?? failure?.response?.status;
}

export interface LarkRestClient extends LarkClient {
  /** Like `request`, but resolves to the whole reply. */
  send(request: LarkRequest): Promise<{ data?: unknown }>;
  download(url: string, params: Record<string, string>): Promise<Download>;
}

export interface Download {
  data: Buffer;
  headers: Record<string, string | undefined>;
}

/** Encodes an id as exactly one path segment. */
export function segment(id: string): string {
  if (/^\.{0,2}$/.test(id)) throw new Error(`INVALID_ID: "${id}" is not an id`);
  return encodeURIComponent(id);
}

async function createSdkClient({ appId, appSecret, domain }: FeishuCredentials) {
  const { Client, DefaultCache } = await larkSdk.load();
  return new Client({
    appId,
    appSecret,
    domain: getServiceOrigin(domain, 'API'),
    // The SDK's shared cache would hand the token of an app id to any secret and any domain.
    cache: new DefaultCache(),
    logger: silentLogger,
    source: SDK_SOURCE,
  });
}

/** Consecutive clients of one credential share their token. */
let shared: { key: string; client: Lazy<Awaited<ReturnType<typeof createSdkClient>>> } | undefined;

function getSdkClient(credentials: FeishuCredentials) {
  const { appId, appSecret, domain } = credentials;
  const key = JSON.stringify([appId, appSecret, getServiceOrigin(domain, 'API')]);
  if (shared?.key !== key) shared = { key, client: lazy(() => createSdkClient(credentials)) };
  return shared.client.load();
}

/** Cheap: the SDK loads with the first request. */
export function makeLarkClient(credentials: FeishuCredentials): LarkRestClient {
  async function send(options: object): Promise<Record<string, unknown>> {
    try {
      const reply: unknown = await (await getSdkClient(credentials)).request(options);
      if (!isRecord(reply)) throw new Error('Feishu sent an unreadable reply');
      if (reply.code) throw reply;
      return reply;
    } catch (cause) {
      const error = new LarkApiError(cause);
      if (error.code === TENANT_TOKEN_REFUSED) shared = undefined;
      throw error;
    }
  }

  return {
    send,
    async request<Data>({ isMultipart, ...request }: LarkRequest) {
      const reply = await send({
        ...request,
        ...(isMultipart && {
          headers: { 'Content-Type': 'multipart/form-data' },
          timeout: TRANSFER_TIMEOUT_MS,
          // To follow redirects, the HTTP library would keep the whole upload in memory.
          maxRedirects: 0,
        }),
      });
      // Some endpoints put their fields beside `code`.
      const { code: _code, msg: _msg, data, ...topLevel } = reply;
      return (isRecord(data) ? data : topLevel) as Partial<Data>;
    },
    async download(url, params) {
      const reply = await send({
        method: 'GET',
        url,
        params,
        responseType: 'arraybuffer',
        maxContentLength: MAX_DOWNLOAD_BYTES,
        timeout: TRANSFER_TIMEOUT_MS,
        $return_headers: true,
      });
      return reply as unknown as Download;
    },
  };
}
