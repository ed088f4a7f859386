// Reading in the shell page, while its engine says just what the test wants.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BenchPages, openBenchPages } from '../../bench/frames/pages.ts';
import { findBarriers } from '../barriers.ts';
import { longAnswer } from '../long-answer.ts';

let pages: BenchPages;

beforeAll(async () => {
  pages = await openBenchPages();
});
afterAll(() => pages?.close());

const speak = (page: Page, text: string) =>
  page.evaluate(
    (said) => (globalThis as unknown as { speak(text: string): void }).speak(said),
    text,
  );

async function ask(page: Page): Promise<void> {
  page.setDefaultTimeout(8_000);
  await page.locator('textarea').click();
  await page.locator('textarea').fill('Tell me');
  await page.keyboard.press('Enter');
  await page.getByRole('log').getByText('Tell me').waitFor();
}

test('an answer with all that markdown has is drawn without barriers in both themes', async () => {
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
    await speak(page, answer);
    await page.locator('svg').getByText('Clear?').waitFor();
    await page.locator('code span', { hasText: 'const' }).waitFor();
    expect(await findBarriers(page), theme).toEqual([]);
    expect(await page.getByText('that', { exact: true }).getAttribute('href')).toBeNull();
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

test('a screen reader hears that an answer begins and ends, not its words', async () => {
  const page = await pages.openShell();
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(globalThis, { heard });
    new MutationObserver(() => {
      const regions = document.querySelectorAll(
        ':is([aria-live], [role=status], [role=alert], [role=log]):not([aria-live=off])',
      );
      const told = [...regions].map((region) => region.textContent).join('');
      if (told !== (heard.at(-1) ?? '')) heard.push(told);
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  await ask(page);
  for (const word of ['One ', 'two ', 'three']) await speak(page, word);
  await page.getByText('One two three').waitFor();
  await page.evaluate(() => (globalThis as unknown as { endRun(): void }).endRun());
  const heard = () => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard);
  await expect.poll(heard).toEqual(['Answering', 'Done']);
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
  const answer = longAnswer(300_000);
  let said = 0;
  const goesOn = async (length = 6_000) => {
    await speak(page, answer.slice(said, said + length));
    said += length;
    await page.waitForTimeout(300);
  };
  const staysInPlace = async () => {
    const before = await place();
    await goesOn();
    expect(await place()).toEqual({ top: before.top, isAtEnd: false });
  };
  await goesOn();
  await staysAtEnd();

  await page.getByRole('log').hover();
  await page.mouse.wheel(0, -900);
  await expect.poll(async () => (await place()).isAtEnd).toBe(false);
  await page.waitForTimeout(300);
  await staysInPlace();
  await page.getByRole('button', { name: 'Jump to the newest message' }).click();
  await staysAtEnd();
  await goesOn();
  await staysAtEnd();

  await page.getByText('The rest is spent on').last().dblclick();
  await staysInPlace();
  // Whoever marks a long passage scrolls meanwhile.
  await page.mouse.wheel(0, -5_000);
  await page.waitForTimeout(300);
  expect(await page.evaluate(() => String(getSelection()))).not.toBe('');
  await page.keyboard.press('End');
  await staysAtEnd();

  // Far beyond what has been drawn so far.
  await goesOn(200_000);
  await page.keyboard.press('Home');
  await page.getByRole('log').getByText('Tell me').waitFor();
  await page.keyboard.press('End');
  await staysAtEnd();
  await page.close();
});

test('a talk of 2,000 messages opens at its end and leads back to what was said before, after a restart too', async () => {
  const messages = Array.from({ length: 2_000 }, (_, index) => ({
    role: index % 2 ? ('assistant' as const) : ('user' as const),
    content: `Message ${index + 1}`,
  }));
  const page = await pages.openShell({ talks: [{ title: 'Long', messages }] });
  const list = page.getByRole('log');
  await list.getByText('Message 2000').waitFor();
  expect(await list.locator('[data-row-key]').count()).toBeLessThan(60);
  await page.reload();
  await list.getByText('Message 2000').waitFor();
  // It scrolls out of sight, and the keys go on scrolling.
  await list.getByRole('button', { name: 'Copy message' }).last().focus();
  const goUp = async () => {
    await page.keyboard.press('Home');
    const first = await list.locator('[data-row-key]').first().innerText();
    return Number(/Message (\d+)/.exec(first)?.[1]);
  };
  await expect.poll(goUp, { timeout: 8_000 }).toBeLessThan(1_700);
  await page.close();
});
