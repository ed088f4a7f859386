import { BROWSER_APP_ID } from '../../../testing/browser-app.ts';
import { eventually, has, type RestlessUser } from '../user.ts';

/** Writes into a form on a web page, in a tab that it opens if there is none. */
export async function writeInBrowser(user: RestlessUser) {
  const { desktop, row, site } = user;
  await desktop.click(row(BROWSER_APP_ID));
  const chrome = await eventually(async () => desktop.appFrame(BROWSER_APP_ID), Boolean);
  if (!chrome) throw new Error('the Browser has no page');
  const address = chrome.locator('#address');
  if ((await address.inputValue()) !== `${site.url}/form`) {
    await user.write(address, `${site.url}/form`);
    await desktop.press('Return');
    user.form = '';
  }
  const page = await eventually(async () => user.findForm(), Boolean);
  if (!page || !(await has(page.locator('#message')))) throw new Error('the form does not open');
  await desktop.click(page.locator('#message'));
  await desktop.press('ctrl+End');
  const text = user.word('b');
  user.form += text;
  await user.typeWithPause(text);
}
