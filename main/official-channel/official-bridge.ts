// Passes the shell's requests on to the official account service, and to no other host.
import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import type { OfficialResponse } from '../../contracts/ipc/official.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isOnOfficialHost } from '../../contracts/official-host.ts';
import { isRecord } from '../../contracts/records.ts';
import { getOfficialOrigin } from '../core/service-addresses.ts';

const REQUEST_TIMEOUT_MS = 15_000;
const MAX_REPLY_LENGTH = 64 * 1024;

export async function requestOfficial(
  input: unknown,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<OfficialResponse> {
  const { base, path, method, body, token } = isRecord(input) ? input : {};
  const origin = getOfficialOrigin();
  if (!origin) return failure('NO_SERVICE', 'no official service is set');
  const bareBase = typeof base === 'string' ? withoutEndSlashes(base) : '';
  if (!bareBase || typeof path !== 'string' || !path) {
    return failure('INVALID_REQUEST', 'missing base or path');
  }
  const url = URL.parse(bareBase + path);
  if (!url) return failure('INVALID_REQUEST', `bad url ${bareBase}${path}`);
  if (!origin.startsWith(url.protocol) || !isOnOfficialHost(url.href, origin)) {
    return failure('FORBIDDEN_HOST', `host not allowed: ${url.protocol}//${url.hostname}`);
  }
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    // It follows no redirect, which could lead off the allowed host.
    const response = await fetchThroughProxy(url, {
      method: method === 'POST' ? 'POST' : 'GET',
      headers: {
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
        ...(typeof token === 'string' && token !== '' && { Authorization: `Bearer ${token}` }),
      },
      body: JSON.stringify(body),
      signal,
    });
    return { ok: true, data: { status: response.status, text: await readCapped(response) } };
  } catch (error) {
    return failure(signal.aborted ? 'TIMEOUT' : 'NETWORK', messageOf(error));
  }
}

async function readCapped({ body }: Response): Promise<string> {
  let text = '';
  for await (const chunk of body?.pipeThrough(new TextDecoderStream()) ?? []) {
    text += chunk;
    if (text.length >= MAX_REPLY_LENGTH) break;
  }
  return text.slice(0, MAX_REPLY_LENGTH);
}

const failure = (code: string, message: string): OfficialResponse => ({
  ok: false,
  error: { code, message },
});
