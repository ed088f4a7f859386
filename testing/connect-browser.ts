import { REAL_FOCUS } from '@kivostrell/desktop-runtime/testing';
import { type Browser, chromium } from 'playwright-core';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

/**
 * Connects to a running desktop, with our time limits: Playwright's are too short on a busy machine.
 * Playwright makes every page believe that it has the focus; `hasRealFocus` shows where keys really go.
 */
export async function connectBrowser(
  address: string,
  { hasRealFocus = false } = {},
): Promise<Browser> {
  const url = hasRealFocus ? address + REAL_FOCUS : address;
  const browser = await chromium.connectOverCDP(url, { timeout: WAIT_TIMEOUT_MS });
  browser.contexts()[0]?.setDefaultTimeout(WAIT_TIMEOUT_MS);
  return browser;
}
