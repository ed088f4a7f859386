import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { findAppPage } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';

const [notes, timer] = ['app.local.notes', 'app.local.focus-timer'];
const env = { KIVOSTRELL_PRESETS_DIR: '' };

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop({ env });
});
afterAll(() => desktop?.close());

const rowOf = (appId: string) => desktop.shell.locator(`[data-app="${appId}"]`);

const reload = (page: Page) =>
  Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);

async function open(appId: string): Promise<Page> {
  await rowOf(appId).click();
  return findAppPage(desktop, appId);
}

test('notes are saved while typing, found by search, rendered safely and restored', async () => {
  const page = await open(notes);
  const click = (name: string) => page.getByRole('button', { name }).click();
  const titles = () => page.locator('#list strong').allTextContents();
  const editor = page.locator('#editor');
  await page.getByText('A place for your thoughts').waitFor();
  await click('Write a note');
  await editor.pressSequentially('Groceries\n100% Müsli');
  await click('New note');
  await expect.poll(titles).toEqual(['Untitled', 'Groceries']);
  await editor.fill(
    '# Trip\n\n- [x] **Book** the train\n- [ ] Pack\n\n> Leave at `7:30`\n\n<a onclick="alert(1)">Map</a>',
  );
  await click('Preview');
  await page.getByRole('heading', { name: 'Trip' }).waitFor();
  expect(await page.locator('#preview').innerHTML()).not.toContain('onclick');

  await page.getByRole('searchbox').fill('MÜSLI 100%');
  await expect.poll(titles).toEqual(['Groceries']);
  await page.getByRole('searchbox').clear();
  await click('Delete note');
  await expect.poll(() => editor.inputValue()).toBe('Groceries\n100% Müsli');
  await click('Undo');
  await expect.poll(titles).toEqual(['Trip', 'Groceries']);
  await reload(page);
  await expect.poll(titles).toEqual(['Trip', 'Groceries']);
  expect(await findAccessibilityViolations(page)).toEqual([]);
});

test('a focus session survives a reload, ends with a notification and enters the chart', async () => {
  const page = await open(timer);
  await page.getByText('Ready when you are').waitFor();
  await page.getByRole('button', { name: 'Start' }).click();
  const readTimer = "kivostrell.storage.get('timer').then(({ value }) => value?.endsAt)";
  await expect.poll(() => page.evaluate(readTimer)).toBeTypeOf('number');
  await reload(page);
  await page.getByRole('button', { name: 'Pause' }).waitFor();

  // The whole clock stops at the end of the session, or its day may be over when the page asks for it.
  await page.evaluate(
    (endsAt) => {
      const RealDate = Date;
      globalThis.Date = class extends RealDate {
        constructor(time = endsAt) {
          super(time);
        }
        static now = () => endsAt;
      } as DateConstructor;
    },
    await page.evaluate<number>(readTimer),
  );
  await page.getByText('Well done. Time for a break.').waitFor();
  expect(await page.getByRole('timer').textContent()).toBe('05:00');
  await expect.poll(() => page.locator('#sessions-today').textContent()).toBe('1');
  await expect.poll(async () => JSON.stringify(await desktop.asked())).toContain('Well done');
  expect(await findAccessibilityViolations(page)).toEqual([]);
});

test('the presets follow the language, and a deleted one stays away', async () => {
  await desktop.shell.evaluate(() => {
    localStorage.setItem('kivostrell-locale', 'zh');
    localStorage.setItem('kivo-theme-mode', 'light');
  });
  await desktop.call('appHtmlDelete', timer);
  await desktop.close({ keepsHome: true });
  desktop = await openDesktop({ home: desktop.home, env });
  const page = await open(notes);
  await page.getByRole('button', { name: '删除笔记' }).waitFor();
  await page.getByRole('button', { name: 'Groceries' }).waitFor();
  // Presets are seeded in alphabetical order, so the timer has had its turn by then.
  await expect.poll(desktop.output).toContain(`跳过: ${notes}`);
  const listed = (await desktop.call('appsIndexList')) as { appId: string }[];
  expect(listed.map(({ appId }) => appId).sort()).toEqual(['app.local.browser', notes]);
});
