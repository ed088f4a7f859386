// Opens the Browser preset as a user does.
//
//   const desktop = await openDesktop({ env: WITH_PRESETS });
//   const browser = await openBrowser(desktop);
//   const tab = await browser.visit(`${site.url}/form`);
import type { Page } from 'playwright-core';
import { findAppPage } from './app-views.ts';
import { type OpenDesktop, waitFor } from './desktop-driver.ts';
import { typeInto } from './typing.ts';

export const BROWSER_APP_ID = 'app.local.browser';
export const WITH_PRESETS = { KIVOSTRELL_PRESETS_DIR: '' };

export interface OpenBrowser {
  /** The app's own page: tab strip, address bar and downloads. */
  chrome: Page;
  /** Enters text in the address bar. */
  enter(text: string): Promise<void>;
  /** Enters the address, and returns the tab's page once it is there. */
  visit(url: string): Promise<Page>;
  /** Waits for the newest page at exactly this address. */
  pageAt(url: string): Promise<Page>;
  titles(): Promise<string[]>;
}

export async function openBrowser(desktop: OpenDesktop): Promise<OpenBrowser> {
  await desktop.shell.locator(`[data-app="${BROWSER_APP_ID}"]`).click();
  return findBrowser(desktop);
}

export async function findBrowser(desktop: OpenDesktop): Promise<OpenBrowser> {
  const chrome = await findAppPage(desktop, BROWSER_APP_ID);
  await chrome.locator('.tab').first().waitFor();
  const enter = async (text: string) => {
    await typeInto(chrome.locator('#address'), text);
    await chrome.locator('#address').press('Enter');
  };
  const pageAt = (url: string) => {
    const isThere = (page: Page) => page.url() === url;
    return waitFor(desktop.program, () => chrome.context().pages().findLast(isThere), url);
  };
  return {
    chrome,
    enter,
    pageAt,
    visit: (url) => enter(url).then(() => pageAt(url)),
    titles: () => chrome.locator('.tab span').allTextContents(),
  };
}
