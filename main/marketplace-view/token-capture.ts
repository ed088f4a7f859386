// A login inside the page signs the desktop in too, however the page sends its request.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { loadConfig, setConfig } from '../marketplace/config.ts';
import { loginAddressOf } from './addresses.ts';

/** An empty token signs out. */
export async function saveAuthTokenFromWeb(token: unknown, publisher: unknown) {
  if (typeof token !== 'string') throw new Error('invalid token');
  const { email, phone_masked, username, display_name } = isRecord(publisher) ? publisher : {};
  const identity = { email, phone_masked, username, user_display_name: display_name };
  const given = Object.entries(identity).filter(([, value]) => isText(value));
  await setConfig({ ...Object.fromEntries(given), bearer_token: token });
  return { ok: true } as const;
}

/** Needs the page's debugger attached, with its network events on. */
export function attachAuthVerifyCapture(page: Page, baseUrl: string): void {
  const logins = new Set<string>();
  page.debugger.on('message', ({ method, params }) => {
    const { requestId, response } = params as {
      requestId: string;
      response: { url: string; status: number };
    };
    if (method === 'Network.responseReceived') {
      const isLogin = response.status === 200 && response.url.startsWith(loginAddressOf(baseUrl));
      if (isLogin) logins.add(requestId);
    }
    // The body cannot be read before it has arrived in full.
    if (method === 'Network.loadingFinished' && logins.delete(requestId)) {
      captureToken(page, requestId, baseUrl).catch((error) =>
        console.warn('[marketplace-wcv] failed to capture auth token:', messageOf(error)),
      );
    }
  });
}

async function captureToken(page: Page, requestId: string, baseUrl: string): Promise<void> {
  const { body = '', base64Encoded } = await page.debugger.send<{
    body?: string;
    base64Encoded?: boolean;
  }>('Network.getResponseBody', { requestId });
  const { token, publisher } = parseReply(
    base64Encoded ? Buffer.from(body, 'base64').toString() : body,
  );
  if (isText(token) && loadConfig().base_url === baseUrl) {
    await saveAuthTokenFromWeb(token, publisher);
  }
}

function parseReply(text: string): Record<string, unknown> {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    // The parser's own message quotes the text, which may hold a token.
    throw new Error('the login reply is not JSON');
  }
}
