import type { Locator, Page } from 'playwright-core';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { serveGallery } from '../serve-gallery.ts';

let page: Page;
let address: string;

beforeAll(async () => {
  const served = await serveGallery(import.meta.dirname);
  address = served.address;
  page = await served.browser.newPage();
  return served.close;
});
beforeEach(async () => void (await page.goto(address)));

const button = (name: string) => page.getByRole('button', { name, exact: true });
const result = () => page.locator('output').textContent();
const overlays = async (): Promise<{ isModal: boolean; rect: unknown }[]> =>
  JSON.parse((await page.locator('body').getAttribute('data-overlays')) ?? '[]');

test('every overlay is listed with its rectangle while it is open', async () => {
  const dialog = page.getByRole('dialog');
  const menu = page.getByRole('menu');
  const cases: [open: () => Promise<void>, popup: Locator, isModal: boolean][] = [
    [() => button('Menu').click(), menu, false],
    [
      () => page.getByRole('combobox', { name: 'Select' }).click(),
      page.getByRole('listbox'),
      false,
    ],
    [() => page.getByRole('combobox', { name: 'Search' }).click(), dialog, false],
    [() => button('Cascade').click(), dialog, false],
    [() => button('Popover').click(), dialog, false],
    [() => button('Tooltip').hover(), page.getByRole('tooltip'), false],
    [() => button('Dialog').click(), dialog, true],
    [() => button('Drawer').click(), dialog, true],
  ];
  for (const [open, popup, isModal] of cases) {
    await open();
    await popup.waitFor();
    await vi.waitFor(async () => {
      expect(await overlays(), `${open}`).toEqual([{ isModal, rect: await popup.boundingBox() }]);
    });
    await page.keyboard.press('Escape');
    await expect.poll(overlays, { message: `${open}` }).toEqual([]);
  }
});

test('overlays stack inside a dialog, and Escape closes only the top one', async () => {
  const modality = async () => (await overlays()).map(({ isModal }) => isModal);
  await button('Dialog').click();
  await page.getByRole('dialog').getByRole('combobox').click();
  await expect.poll(modality).toEqual([true, false]);
  await page.getByRole('option', { name: 'Pear' }).click();
  await expect.poll(result).toBe('Pear');

  await button('Discard').click();
  await expect.poll(modality).toEqual([true, true]);
  await button('No').and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(modality).toEqual([true]);
  expect(await result()).toBe('Confirmed: false');
  await button('Discard').and(page.locator(':focus')).waitFor();
});

test('a question that nobody has asked for leaves the keyboard to the user, and gives it back', async () => {
  const field = page.getByRole('textbox', { name: 'Message' });
  await button('Question').click();
  await field.click();
  await page.getByRole('dialog', { name: 'Allow it?' }).waitFor();
  await page.keyboard.type('I am ');
  const isIn = () => button('Allow').evaluate((element) => element === document.activeElement);
  await expect.poll(() => page.keyboard.press('F6').then(isIn)).toBe(true);
  await page.keyboard.press('Enter');
  await expect.poll(result).toBe('Allowed');
  await page.keyboard.press('Escape');
  await expect.poll(overlays).toEqual([]);
  await page.keyboard.type('here');
  expect(await field.inputValue()).toBe('I am here');
});

test('a busy button neither clicks nor submits, and a cascade is picked by keyboard', async () => {
  await button('Busy').press('Enter');
  expect(await result()).toBe('');
  await button('Cascade').press('Enter');
  await button('Fruit').and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await expect.poll(result).toBe('fig');
});

test('one undo takes back a run of typing, not a letter', async () => {
  const field = page.getByRole('textbox', { name: 'Message' });
  await field.pressSequentially('Take all of this back');
  await field.press('ControlOrMeta+z');
  expect(await field.inputValue()).toBe('');
});

test('a message field sends with Enter, but not with that of an input method, and takes files', async () => {
  const field = page.getByRole('textbox', { name: 'Message' });
  await field.pressSequentially('one');
  await field.press('Shift+Enter');
  await field.pressSequentially('two');
  // The Enter that confirms a composition can arrive just after its end.
  await field.evaluate((element) => {
    const dispatch = (event: Event) => element.dispatchEvent(event);
    const enter = { key: 'Enter', bubbles: true, cancelable: true };
    dispatch(new KeyboardEvent('keydown', { ...enter, keyCode: 229 }));
    dispatch(new CompositionEvent('compositionstart', { bubbles: true }));
    dispatch(new KeyboardEvent('keydown', enter));
    dispatch(new CompositionEvent('compositionend', { bubbles: true }));
    dispatch(new KeyboardEvent('keydown', enter));
  });
  expect([await result(), await field.inputValue()]).toEqual(['', 'one\ntwo']);
  await expect
    .poll(async () => {
      await field.press('Enter');
      return result();
    })
    .toBe('Sent "one\\ntwo"');

  const transfer = (name: string, texts: string[]) =>
    page.evaluateHandle(
      ([name, texts]) => {
        const data = new DataTransfer();
        for (const type of texts) data.setData(type, 'A table');
        data.items.add(new File(['x'], name));
        return data;
      },
      [name, texts] as const,
    );
  const chips = () => page.getByRole('listitem').allInnerTexts();
  // Office programs add an image of the copied text.
  const cases: [event: 'paste' | 'drop', texts: string[], chips: string[]][] = [
    ['paste', ['text/plain', 'text/html'], []],
    ['paste', ['text/html'], ['paste.png']],
    ['drop', [], ['drop.png']],
  ];
  for (const [type, texts, expected] of cases) {
    const data = await transfer(`${type}.png`, texts);
    await field.evaluate(
      (element, { type, data }) =>
        element.dispatchEvent(
          type === 'paste'
            ? new ClipboardEvent(type, { clipboardData: data, bubbles: true })
            : new DragEvent(type, { dataTransfer: data, bubbles: true }),
        ),
      { type, data },
    );
    await expect.poll(chips, { message: `${type} ${texts}` }).toEqual(expected);
  }
  await button('Remove drop.png').click();
  expect(await chips()).toEqual([]);
  await field.and(page.locator(':focus')).waitFor();
});

test('the controls and a dialog have no accessibility violations in either theme', async () => {
  for (const theme of ['dark', 'light']) {
    await page.goto(`${address}?${theme}`);
    await button('Dialog').waitFor();
    expect(await findAccessibilityViolations(page), theme).toEqual([]);
    await button('Dialog').click();
    await button('Discard').waitFor();
    expect(await findAccessibilityViolations(page), theme).toEqual([]);
  }
});
