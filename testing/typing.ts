// Types into the desktop's pages. Keys go to whichever has the keyboard, and a click moves it there.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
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
    if (Date.now() > deadline) {
      const focused = await field
        .page()
        .evaluate('document.activeElement?.outerHTML.slice(0, 200)');
      throw new Error(`${field} did not send "${text}"; the keyboard is at ${focused}`);
    }
    await sleep(100);
  }
}
