// What the agent may not do in a browser, however it asks.
import { checkUrlAllowed } from '../browser-host/allowlist.ts';
import { findNavigationRefusal } from '../browser-host/url-rules.ts';

const CREDENTIAL_ACCESS =
  /document\s*(?:\??\.\s*|\[\s*['"`])cookie\b|\b(?:cookieStore|localStorage|sessionStorage|indexedDB)\b|navigator\s*\??\.\s*credentials/;

/**
 * A list of what is allowed, because many commands reach cookies, local files, downloads or other
 * pages. Key events are left out: they go to whichever page of the window has the focus.
 */
const ALLOWED_COMMANDS = [
  /^(?:Accessibility|DOMSnapshot|Performance)\./,
  /^DOM\.(?:get(?!FileInfo)\w+|describeNode|querySelector(?:All)?)$/,
  /^Page\.(?:getFrameTree|getLayoutMetrics|captureScreenshot|navigate)$/,
  /^Input\.dispatchMouseEvent$/,
  /^Runtime\.evaluate$/,
];

export function assertWebUrl(url: string): void {
  const refusal = findNavigationRefusal(url);
  if (refusal) throw new Error(`NAVIGATION_FAILED: ${refusal}`);
}

export function assertAllowedHost(url: string, agentAllowlist: unknown): void {
  if (url === 'about:blank') return;
  const { allowed, hostname = 'this page' } = checkUrlAllowed(url, agentAllowlist);
  if (!allowed) throw new Error(`PERMISSION_DENIED: the agent may not act on ${hostname}`);
}

/** Keeps the user's credentials out of the transcript. It reads text, so it is no sandbox. */
export function assertSafeExpression(code: string): void {
  if (!CREDENTIAL_ACCESS.test(code)) return;
  throw new Error(
    "PERMISSION_DENIED: scripts may not use the cookies or storage of the user's tab",
  );
}

export function assertSafeCdpCommand(method: string, params: Record<string, unknown>): void {
  // Other execution contexts include the runtime's own.
  const namesContext = 'contextId' in params || 'uniqueContextId' in params;
  if (namesContext || !ALLOWED_COMMANDS.some((pattern) => pattern.test(method))) {
    throw new Error(`PERMISSION_DENIED: ${method} is not available to the agent`);
  }
  if (method === 'Page.navigate') assertWebUrl(String(params.url));
}
