import { type Browser, chromium } from 'playwright-core';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

/** Connects to a running desktop, with our time limits: Playwright's are too short on a busy machine. */
export async function connectBrowser(address: string): Promise<Browser> {
  const browser = await chromium.connectOverCDP(address, { timeout: WAIT_TIMEOUT_MS });
  browser.contexts()[0]?.setDefaultTimeout(WAIT_TIMEOUT_MS);
  return browser;
}
