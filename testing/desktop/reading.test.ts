// Reading in the shell page, with a scripted engine behind it.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BenchPages, openBenchPages } from '../../bench/frames/pages.ts';
import { findAccessibilityViolations } from '../accessibility.ts';
import { longAnswer } from '../long-answer.ts';
import { submitText } from '../typing.ts';

let pages: BenchPages;

beforeAll(async () => {
  pages = await openBenchPages();
});
afterAll(() => pages?.close());

const streamText = (page: Page, text: string) =>
  page.evaluate(
    (delta) => (globalThis as unknown as { streamText(text: string): void }).streamText(delta),
    text,
  );

async function ask(page: Page): Promise<void> {
  await submitText(page.locator('textarea'), 'Tell me');
  await page.getByRole('log').getByText('Tell me').last().waitFor();
}

/** Waits until the list's scroll position and height have not changed for several frames. */
const waitForStableScroll = (page: Page) =>
  page.getByRole('log').evaluate(async (list) => {
    const measure = () => `${list.scrollTop} ${list.scrollHeight}`;
    for (let stableFrames = 0; stableFrames < 10; ) {
      const before = measure();
      await new Promise(requestAnimationFrame);
      stableFrames = measure() === before ? stableFrames + 1 : 0;
    }
  });

test('an answer with every markdown feature renders accessibly in both themes', async () => {
  const answer = [
    '<think>Hm.</think>See [this](https://example.com) and [that](java&#115;cript:alert(1)).',
    '1. Yes\n2. No',
    '> Quote\n\n- [x] done\n\n| a | b |\n|---|---|\n| 1 | 2 |',
    '```ts\n// Adds up.\nconst sum = 1 + 2;\n```',
    '```mermaid\nflowchart LR\n  A[Ask a lot] --> B{Clear?}\n```',
    'The end',
  ].join('\n\n');
  for (const theme of ['dark', 'light']) {
    const page = await pages.openShell();
    await page.evaluate((mode) => localStorage.setItem('kivo-theme-mode', mode), theme);
    await page.reload();
    await page.getByText('Welcome to KivoStrell').waitFor();
    await ask(page);
    await streamText(page, answer);
    await page.locator('svg').getByText('Clear?').waitFor();
    await page.locator('code span', { hasText: 'const' }).waitFor();
    expect(await findAccessibilityViolations(page), theme).toEqual([]);
    expect(await page.getByText('that', { exact: true }).getAttribute('href')).toBeNull();
    const cells = await page.getByRole('log').evaluate((list) => {
      const body = list.querySelector('tbody');
      if (body) getSelection()?.selectAllChildren(body);
      const clipboardData = new DataTransfer();
      body?.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }));
      return clipboardData.getData('text/html');
    });
    expect(cells, 'no colours of the theme').toBe(
      '<table><tbody><tr><td>1</td><td>2</td></tr></tbody></table>',
    );
    // The page itself may not write to the clipboard.
    const copied = page.evaluate(
      () =>
        new Promise((resolve) => {
          const { desktopAPI } = globalThis as unknown as { desktopAPI: object };
          Object.assign(desktopAPI, { clipboardWrite: resolve });
        }),
    );
    await page.getByRole('button', { name: 'Copy', exact: true }).click();
    expect(await copied).toBe('// Adds up.\nconst sum = 1 + 2;');
    await page.getByRole('button', { name: '2. No' }).click();
    expect(await page.locator('textarea:focus').inputValue()).toBe('2. No');
    await page.close();
  }
});

test('a screen reader hears that an answer begins, and then the whole of it at once', async () => {
  const page = await pages.openShell();
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(globalThis, { heard });
    Object.assign(document, { ariaNotify: (text: string) => heard.push(text) });
    new MutationObserver(() => {
      const regions = document.querySelectorAll(
        ':is([aria-live], [role=status], [role=alert], [role=log]):not([aria-live=off])',
      );
      const announced = [...regions].map((region) => region.textContent).join('');
      if (announced && announced !== heard.at(-1)) heard.push(announced);
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  await ask(page);
  for (const word of ['One ', 'two ', 'three']) await streamText(page, word);
  await page.getByText('One two three').waitFor();
  await page.evaluate(() => (globalThis as unknown as { endRun(): void }).endRun());
  const heard = () => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard);
  await expect.poll(heard).toEqual(['Answering', 'One two three']);

  // What leads to a question is a message of its own.
  await ask(page);
  await streamText(page, 'The folder is full.');
  await page.evaluate(() => {
    const engine = globalThis as unknown as {
      askUser(title: string, ...choices: string[]): void;
      endRun(): void;
    };
    engine.askUser('What now?', 'Tidy up', 'Leave it');
    engine.endRun();
  });
  const question = 'The folder is full.\nWhat now?\nTidy up\nLeave it';
  await expect.poll(heard).toEqual(['Answering', 'One two three', 'Answering', question]);

  await ask(page);
  await page.evaluate(() =>
    (globalThis as unknown as { failRun(code: string): void }).failRun('network_error'),
  );
  const failure = () => heard().then((texts) => texts.at(-1));
  await expect.poll(failure).toMatch(/^The model service cannot be reached\.\nCheck your internet/);
  await page.close();
});

test('high contrast shows which choice is taken', async () => {
  const page = await pages.openShell();
  await page.emulateMedia({ forcedColors: 'active' });
  const background = (name: string) =>
    page
      .getByRole('button', { name, exact: true })
      // Without the opacity: both lie on the same colour.
      .evaluate((button) => getComputedStyle(button).backgroundColor.match(/\d+/g)?.slice(0, 3));
  expect(await background('Basic')).not.toEqual(await background('Advanced'));
  await page.close();
});

test('a growing answer is followed until the reader goes elsewhere', async () => {
  const page = await pages.openShell();
  await ask(page);
  const place = () =>
    page.getByRole('log').evaluate((list) => ({
      top: list.scrollTop,
      isAtEnd: list.scrollHeight - list.clientHeight - list.scrollTop < 2,
    }));
  const staysAtEnd = () => expect.poll(async () => (await place()).isAtEnd).toBe(true);
  const contentHeight = () => page.getByRole('log').evaluate((list) => list.scrollHeight);
  const scrollUp = async (pixels: number) => {
    const { top } = await place();
    await page.mouse.wheel(0, -pixels);
    await expect.poll(async () => (await place()).top).toBeLessThan(top);
    await waitForStableScroll(page);
  };
  const answer = longAnswer(300_000);
  let sent = 0;
  const streamMore = async (length = 6_000) => {
    const before = await contentHeight();
    await streamText(page, answer.slice(sent, sent + length));
    sent += length;
    await expect.poll(contentHeight).toBeGreaterThan(before);
    await waitForStableScroll(page);
  };
  const staysInPlace = async () => {
    const before = await place();
    await streamMore();
    expect(await place()).toEqual({ top: before.top, isAtEnd: false });
  };
  await streamMore();
  await staysAtEnd();

  await page.getByRole('log').hover();
  await scrollUp(900);
  await staysInPlace();
  await page.getByRole('button', { name: 'Jump to the newest message' }).click();
  await staysAtEnd();
  await streamMore();
  await staysAtEnd();

  await page.getByText('The rest is spent on').last().dblclick();
  await staysInPlace();
  // Scrolling must keep the selection, so that a long passage can be selected.
  await scrollUp(5_000);
  expect(await page.evaluate(() => String(getSelection()))).not.toBe('');
  await page.keyboard.press('End');
  await staysAtEnd();

  // Far beyond what has been rendered so far.
  await streamMore(200_000);
  await page.keyboard.press('Home');
  await page.getByRole('log').getByText('Tell me').waitFor();
  await page.keyboard.press('End');
  await staysAtEnd();
  await page.close();
});

test('a conversation of 2,000 messages opens at its end and leads back to earlier messages, after a restart too', async () => {
  const messages = Array.from({ length: 2_000 }, (_, index) => ({
    role: index % 2 ? ('assistant' as const) : ('user' as const),
    content: `Message ${index + 1}`,
  }));
  const page = await pages.openShell({ conversations: [{ title: 'Long', messages }] });
  const list = page.getByRole('log');
  await list.getByText('Message 2000').waitFor();
  expect(await list.locator('[data-row-key]').count()).toBeLessThan(60);
  await page.reload();
  await list.getByText('Message 2000').waitFor();
  // The keys must keep scrolling after the focused button has left the viewport.
  await list.getByRole('button', { name: 'Copy message' }).last().focus();
  const goUp = async () => {
    await page.keyboard.press('Home');
    const first = await list.locator('[data-row-key]').first().innerText();
    return Number(/Message (\d+)/.exec(first)?.[1]);
  };
  await expect.poll(goUp).toBeLessThan(1_700);
  await page.close();
});
