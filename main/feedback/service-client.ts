// Requests to the feedback service: the two-step upload of a log bundle, and the report itself.
import type {
  FeedbackReport,
  FeedbackUploadErrorCode,
  SubmitResponse,
} from '../../contracts/ipc/feedback.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { type HttpRequest, proxiedFetch } from '../core/network.ts';

const DEFAULT_TIMEOUT_MS = 30_000;

export class FeedbackUploadError extends Error {
  override readonly name = 'FeedbackUploadError';
  readonly code: FeedbackUploadErrorCode;
  readonly statusCode: number | undefined;
  /** The body of the response that failed. */
  readonly detail: string | undefined;

  constructor(code: FeedbackUploadErrorCode, message: string, status?: number, detail?: string) {
    super(message);
    this.code = code;
    this.statusCode = status;
    this.detail = detail;
  }
}

/** One timeout covers both requests. */
export async function uploadFeedbackLogs(
  bundle: Uint8Array<ArrayBuffer>,
  metadata: { appVersion: string; platform: string; locale: string },
  { serverBaseUrl, timeoutMs = DEFAULT_TIMEOUT_MS }: { serverBaseUrl: string; timeoutMs?: number },
): Promise<{ ossKey: string }> {
  const signal = AbortSignal.timeout(timeoutMs);
  const signed = await send('sign', `${serverBaseUrl}/v1/feedback/logs/sign`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ ...metadata, size: bundle.length }),
    signal,
  });
  const { putUrl, ossKey, maxBytes } = await readSignResponse(signed);
  if (typeof maxBytes === 'number' && bundle.length > maxBytes) {
    const message = `bundle size ${bundle.length} exceeds server max_bytes ${maxBytes}`;
    throw new FeedbackUploadError('E_TOO_LARGE', message);
  }
  const headers = { 'Content-Type': 'application/gzip' };
  const stored = await send('PUT', putUrl, { method: 'PUT', headers, body: bundle, signal });
  if (!stored.ok) throw await refusal('E_PUT_FAILED', 'PUT', stored);
  return { ossKey };
}

async function send(step: string, url: string, request: HttpRequest): Promise<Response> {
  try {
    return await proxiedFetch(url, request);
  } catch (error) {
    throw request.signal?.aborted
      ? new FeedbackUploadError('E_TIMEOUT', `${step} request timed out`)
      : new FeedbackUploadError('E_NETWORK', `${step} request network error: ${messageOf(error)}`);
  }
}

async function readSignResponse(response: Response) {
  if (!response.ok) throw await refusal('E_SIGN_FAILED', 'sign endpoint', response);
  const invalid = (reason: string) =>
    new FeedbackUploadError('E_SIGN_FAILED', `sign response ${reason}`, response.status);
  const body: unknown = await response.json().catch((error) => {
    throw invalid(`was not valid JSON: ${messageOf(error)}`);
  });
  const { put_url: putUrl, oss_key: ossKey, max_bytes: maxBytes } = isRecord(body) ? body : {};
  if (!isText(putUrl) || !isText(ossKey)) throw invalid('missing put_url or oss_key');
  return { putUrl, ossKey, maxBytes };
}

async function refusal(code: FeedbackUploadErrorCode, step: string, response: Response) {
  const detail = await response.text().catch(() => undefined);
  const { status } = response;
  return new FeedbackUploadError(code, `${step} returned ${status}`, status, detail);
}

export async function postReport(
  { text, metadata }: FeedbackReport,
  serverBaseUrl: string,
): Promise<SubmitResponse> {
  const form = new FormData();
  form.set('text', text);
  form.set('metadata', JSON.stringify(metadata));
  const encoded = new Response(form);
  const response = await proxiedFetch(`${serverBaseUrl}/api/feedback`, {
    method: 'POST',
    headers: { 'Content-Type': encoded.headers.get('content-type') ?? '' },
    body: await encoded.bytes(),
    signal: AbortSignal.timeout(DEFAULT_TIMEOUT_MS),
  });
  if (response.status === 429) return { ok: false, error: 'rate_limited' };
  if (!response.ok) return { ok: false, error: `HTTP ${response.status}` };
  const body: unknown = await response.json();
  const { id, received, error } = isRecord(body) ? body : {};
  if (received === false) return { ok: false, error: isText(error) ? error : 'Unknown error' };
  return { ok: true, ...(isText(id) && { id }) };
}
