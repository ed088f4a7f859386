// Requests to the service and to the desktop. All of them throw an error that can be shown.
import { refusalText, t } from './texts.js';

/** Undefined in an ordinary browser, where the page can only browse. */
export const bridge = window.kivoBridge;

/** The service may be mounted below a path. */
export const addressOf = (path) => new URL(`..${path}`, location.href).href;

/** A GET request, or a POST request if there is a body. */
export async function request(path, body) {
  const post = body && {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  };
  const response = await fetch(addressOf(path), post).catch(() => undefined);
  const reply = await response?.json().catch(() => null);
  return bodyOf({ ok: response?.ok, status: response?.status ?? 0, body: reply });
}

/** The desktop adds the publisher's token, so the page keeps none. */
export async function requestSignedIn(path, method = 'GET') {
  return bodyOf(await bridge.proxyRequest({ url: addressOf(path), method }));
}

/** Undefined when nobody is signed in, or the sign-in has expired. */
export async function requestIfSignedIn(path) {
  try {
    return await requestSignedIn(path);
  } catch (error) {
    if (error.status === 401) return undefined;
    throw error;
  }
}

/** For the replies of bridge members. What the user has declined is no failure. */
export function orThrow(reply) {
  const isDeclined = reply.errorCode === 'E_CONFLICT_USER_CANCEL';
  if (!reply.ok)
    throw new Error(isDeclined ? 'cancelled' : refusalText(reply.errorCode, reply.error));
  return reply;
}

function bodyOf({ ok, status, body }) {
  if (ok) return body;
  const message =
    refusalText(body?.code, body?.message) ?? (status ? `HTTP ${status}` : t('unreachable'));
  throw Object.assign(new Error(message), { status, code: body?.code });
}
