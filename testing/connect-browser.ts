import { type Browser, chromium, type Locator, type Page } from 'playwright-core';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

/** Connects to a running desktop, with our time limits: Playwright's are too short on a busy machine. */
export async function connectBrowser(address: string): Promise<Browser> {
  const browser = await chromium.connectOverCDP(address, { timeout: WAIT_TIMEOUT_MS });
  const [context] = browser.contexts();
  context?.setDefaultTimeout(WAIT_TIMEOUT_MS);
  const [page] = context?.pages() ?? [];
  if (page) clickBeforeFilling(page);
  return browser;
}

let isPatched = false;

/** Like a user. Text that is inserted into a page without the keyboard would be lost. */
function clickBeforeFilling(page: Page): void {
  if (isPatched) return;
  isPatched = true;
  const locators = Object.getPrototypeOf(page.locator('*')) as Locator;
  const { fill } = locators;
  locators.fill = async function (this: Locator, value, options) {
    await this.click(options);
    return fill.call(this, value, options);
  };
}
