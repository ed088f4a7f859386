// Puts a package into the storage behind the marketplace. A system proxy can break that connection,
// so the first attempt bypasses it; only if that gets no response, the service itself takes the bytes.
import type { UploadErrorCode } from '../../contracts/ipc/marketplace.ts';
import { isWebAddress } from '../../contracts/marketplace/marketplace-url.ts';
import {
  describeNetworkError,
  directFetch,
  type HttpClient,
  proxiedFetch,
} from '../core/network.ts';
import { artifactUrlOf } from './artifact-download.ts';
import { clientHeaders } from './market-fetch.ts';

interface ArtifactUploadParams {
  /** Presigned: it carries its own authorization and must not appear in any message. */
  uploadUrl: string;
  artifact: ArrayBuffer | ArrayBufferView;
  sha256: string;
  baseUrl: string;
  authToken: string;
}

type UploadPath = 'oss-direct' | 'backend-proxy';

type ArtifactUploadResult =
  | { ok: true; via: UploadPath; status: number }
  | { ok: false; via?: UploadPath; status?: number; error: string; errorCode: UploadErrorCode };

type PutOutcome = { kind: 'ok' | 'http'; status: number } | { kind: 'transport'; message: string };

/** Never throws. */
export async function uploadReleaseArtifact(
  params: ArtifactUploadParams,
): Promise<ArtifactUploadResult> {
  const bytes = viewBytes(params.artifact);
  if (!bytes) return failure(': artifact bytes are not an ArrayBuffer / TypedArray');
  if (bytes.length === 0) return failure(': empty artifact body');

  const direct = await put(directFetch, params.uploadUrl, bytes, {});
  if (direct.kind !== 'transport') return toResult('oss-direct', direct, '');

  const headers = { ...clientHeaders(), Authorization: `Bearer ${params.authToken}` };
  const fallbackUrl = artifactUrlOf(params.baseUrl, params.sha256);
  const fallback = await put(proxiedFetch, fallbackUrl, bytes, headers);
  if (fallback.kind !== 'transport') {
    const note = ' (OSS direct unreachable, backend fallback rejected)';
    return toResult('backend-proxy', fallback, note);
  }
  const reasons = ` (OSS direct: ${direct.message}; backend fallback: ${fallback.message})`;
  return { ...failure(reasons), via: 'backend-proxy' };
}

/** Exactly the bytes that a view covers, without a copy. */
function viewBytes(artifact: unknown): Uint8Array | undefined {
  if (artifact instanceof ArrayBuffer) return new Uint8Array(artifact);
  if (!ArrayBuffer.isView(artifact)) return undefined;
  return new Uint8Array(artifact.buffer, artifact.byteOffset, artifact.byteLength);
}

async function put(
  client: HttpClient,
  url: string,
  body: Uint8Array,
  moreHeaders: Record<string, string>,
): Promise<PutOutcome> {
  if (!isWebAddress(url)) return { kind: 'transport', message: 'not a web address' };
  try {
    const headers = { 'Content-Type': 'application/octet-stream', ...moreHeaders };
    const response = await client(url, { method: 'PUT', headers, body });
    await response.body?.cancel();
    return { kind: response.ok ? 'ok' : 'http', status: response.status };
  } catch (error) {
    return { kind: 'transport', message: describeNetworkError(error) };
  }
}

function toResult(
  via: UploadPath,
  { kind, status }: { kind: 'ok' | 'http'; status: number },
  note: string,
): ArtifactUploadResult {
  if (kind === 'ok') return { ok: true, via, status };
  return { ...failure(`${note}: HTTP ${status}`, classifyHttp(status)), via, status };
}

function classifyHttp(status: number): UploadErrorCode {
  if (status === 403) return 'sign_expired';
  return status >= 500 ? 'oss_unavailable' : 'upload_failed';
}

function failure(detail: string, errorCode: UploadErrorCode = 'upload_failed') {
  return { ok: false as const, error: `artifact upload failed${detail}`, errorCode };
}
