// Types into the desktop's pages. Keys go to whichever view has the keyboard. A real click moves it
// to the clicked view; a debugger's click may not, and the text is then lost.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

/** Clicks the field and replaces its text. Afterwards the field has the keyboard. */
export async function typeInto(field: Locator, text: string): Promise<void> {
  const deadline = Date.now() + WAIT_TIMEOUT_MS;
  for (;;) {
    await field.click();
    await field.fill(text);
    const value = await field.inputValue();
    if (value === text) return;
    if (Date.now() > deadline) throw new Error(`${field} holds "${value}" instead of "${text}"`);
    await giveKeyboardTo(field.page());
  }
}

/** Types into a composer, and presses Enter until the text has left it: sends may be debounced. */
export async function submitText(field: Locator, text: string): Promise<void> {
  await typeInto(field, text);
  // Does not wait for the field, which a send may replace.
  const isUnsent = () =>
    field.evaluateAll((fields) => fields.some((one) => (one as HTMLTextAreaElement).value !== ''));
  const deadline = Date.now() + WAIT_TIMEOUT_MS;
  for (;;) {
    await field.page().keyboard.press('Enter');
    if (!(await isUnsent())) return;
    if (Date.now() > deadline) throw new Error(`${field} did not send "${text}"`);
    await sleep(100);
    // Another view that has just loaded may have taken the keyboard.
    await giveKeyboardTo(field.page());
    await field.evaluateAll((fields) => (fields[0] as HTMLElement | undefined)?.focus());
  }
}

async function giveKeyboardTo(page: Page): Promise<void> {
  const isWindow = (one: Page) => one.url().startsWith('isolated-app:');
  for (const window of page.context().pages().filter(isWindow)) {
    await window.locator('controlledframe[data-state=shown]').evaluateAll((views, url) => {
      const view = views.findLast((one) => (one as HTMLIFrameElement).src === url);
      view?.blur();
      view?.focus();
    }, page.url());
  }
  // An inline frame that believes it has the focus does not ask for it, so take it away.
  await page.evaluate(() => {
    (document.activeElement as HTMLElement | null)?.blur();
    focus();
  });
}
