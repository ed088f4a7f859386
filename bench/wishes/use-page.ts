// What a user does in an app's page.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { WAIT_TIMEOUT_MS } from '../../testing/timeouts.ts';

/** Playwright's own polling needs `eval`, which app pages forbid. */
export async function until(page: Page, condition: string): Promise<void> {
  const deadline = Date.now() + WAIT_TIMEOUT_MS;
  while (!(await page.evaluate(condition))) {
    if (Date.now() > deadline) throw new Error(`never true: ${condition}`);
    await sleep(50);
  }
}

/** Keys go to the view that has the keyboard. A real click moves it there; a debugger's may not. */
export async function enter(page: Page, label: string, text: string): Promise<void> {
  const field = page.getByLabel(label, { exact: true });
  const pages = page.context().pages();
  const frame = pages.find((one) => one.url().startsWith('isolated-app:'));
  const view = frame?.locator('controlledframe[data-state=shown]').last();
  const deadline = Date.now() + WAIT_TIMEOUT_MS;
  do {
    if (Date.now() > deadline) throw new Error(`"${label}" takes no text`);
    await view?.blur();
    await view?.focus();
    await field.click();
    await field.fill(text);
  } while ((await field.inputValue()) !== text);
}

export const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).click();
export const untilInked = (page: Page, id: string) =>
  until(
    page,
    `(({ width, height }) => ${id}.getContext('2d')
    .getImageData(0, 0, width, height).data.some((value) => value === 0x76))(${id})`,
  );

/** Opens the app anew, once it has had the time to save what was typed last. */
export async function reopen(page: Page): Promise<void> {
  await sleep(700);
  await page.evaluate('window.isOld = true, void kivostrell.reloadApp()');
  const isNew = () => page.evaluate("!window.isOld && document.readyState === 'complete'");
  const deadline = Date.now() + WAIT_TIMEOUT_MS;
  while (!(await isNew().catch(() => false))) {
    if (Date.now() > deadline) throw new Error('the app did not open again');
    await sleep(50);
  }
}
