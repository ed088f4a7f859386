import type { Page } from 'playwright-core';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { LEDGER_GATES } from '../../contracts/authoring/delivery-ledger.ts';
import { findAccessibilityViolations } from '../accessibility.ts';
import { serveGallery } from '../serve-gallery.ts';

let page: Page;
let address: string;

beforeAll(async () => {
  const served = await serveGallery(import.meta.dirname);
  address = served.address;
  page = await served.browser.newPage({ viewport: { width: 420, height: 700 } });
  return served.close;
});
beforeEach(() => open(''));

async function open(query: string): Promise<void> {
  await page.goto(address + query);
  await page.locator('[role=log] > *').first().waitFor();
}

const button = (name: string) => page.getByRole('button', { name, exact: true }).first();
const logText = () => page.getByRole('log').innerText();
const actions = () => page.evaluate(() => gallery.actions);
const focusedText = () => page.evaluate(() => document.activeElement?.textContent);

test.each(['?light', '?dark'])('every row and card is accessible (%s)', async (theme) => {
  await open(theme);
  for (const summary of await page.locator('summary').all()) await summary.press('Enter');
  await button('提意见修改').click();
  await button('改').click();
  await page.setViewportSize({ width: 420, height: 5000 });
  expect(await findAccessibilityViolations(page)).toEqual([]);
  await page.setViewportSize({ width: 420, height: 700 });
});

test('cards mask secrets, drop internal list items and survive a malformed payload', async () => {
  const text = await logText();
  for (const shown of [
    'install 失败了，日志里写着 token=[redacted]',
    '页面 主界面',
    '[未知卡片类型: mystery]',
    '[卡片渲染失败: fallback - ',
  ]) {
    expect(text).toContain(shown);
  }
  expect(text).not.toMatch(/abc123|npm|第四个|⚠/);
});

test('the controls of the cards work by keyboard', async () => {
  await button('重试').press('Enter');
  await button('不好看').press('Space');
  await button('提意见修改').press('Enter');
  await page.keyboard.type('smaller');
  await button('收起').press('Enter');
  await page.keyboard.press('Enter');
  await button('提交修改意见').press('Enter');

  await button('改').press('Enter');
  await page.keyboard.type('discarded');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  await page.keyboard.type(' kept ');
  await page
    .getByRole('textbox')
    .last()
    .dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  await page.keyboard.type('too');
  await page.keyboard.press('Enter');
  expect(await focusedText()).toBe('改');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');

  expect(await actions()).toEqual([
    { type: 'followup', text: '做一个番茄钟' },
    { type: 'followup', text: '不好看' },
    { type: 'plan_feedback', cardId: 'plan-12', planId: 'plan-1', feedback: 'smaller' },
    { type: 'pending_edit', cardId: 'pending-15', itemId: 'idx-0', text: 'kept too' },
    { type: 'pending_delete', cardId: 'pending-15', itemId: 'idx-0' },
  ]);
});

test('an ask card sends the option it shows now, once, and leaves the focus in the log', async () => {
  await page.evaluate(() => {
    const card = gallery.store.getMessages().find(({ id }) => id === 'ask-13');
    if (card?.type === 'card') card.payload.options = [{ label: '冷色' }, { label: '灰色' }];
    gallery.render();
  });
  await button('冷色').press('Enter');
  await button('灰色').press('Enter');
  expect(await actions()).toEqual([
    { type: 'ask_option', cardId: 'ask-13', optionId: '冷色', label: '冷色', prompt: '冷色' },
  ]);

  await page.evaluate(() => {
    gallery.store.replaceMessages(gallery.store.getMessages().filter(({ id }) => id !== 'ask-13'));
    gallery.render();
  });
  await expect.poll(() => page.evaluate(() => document.activeElement?.role)).toBe('log');
});

test("only the current run's done card waits, until every gate has passed", async () => {
  expect((await logText()).match(/等待最终验证/g)).toHaveLength(1);
  const gates = Object.fromEntries(LEDGER_GATES.map((gate) => [gate, { state: 'passed' }]));
  await page.evaluate((gates) => {
    gallery.progress.ledgerSnapshot = { gates };
    gallery.render();
  }, gates);
  await expect.poll(logText).not.toContain('等待最终验证');
});

test('the log follows its end only from within 48 px, and an open row stays open', async () => {
  await page.locator('summary', { hasText: '详情' }).first().click();
  const log = page.getByRole('log');
  for (const [distance, isPinned] of [
    [47, true],
    [48, false],
  ] as const) {
    const top = await log.evaluate((box, distance) => {
      box.scrollTop = box.scrollHeight - box.clientHeight - distance;
      gallery.store.addAssistantMessage(`from ${distance}`);
      gallery.render();
      return box.scrollTop;
    }, distance);
    await page.getByText(`from ${distance}`).waitFor();
    const now = await log.evaluate((box) => ({
      top: box.scrollTop,
      end: box.scrollHeight - box.clientHeight,
    }));
    expect(now.top).toBe(isPinned ? now.end : top);
  }
  expect(await page.locator('details[open] pre').innerText()).toContain('已创建 app.js · +3');
});

test('the empty state offers prompts, and dev mode replaces it with the raw events', async () => {
  await open('?empty');
  await button('介绍一下').click();
  expect(await actions()).toEqual([{ type: 'followup', text: '介绍一下' }]);
  await page.evaluate(() => {
    gallery.store.setDevMode(true);
    gallery.store.ingest({ type: 'system', subtype: 'init', apiKey: 'sk-secret' });
    gallery.render();
  });
  await page.getByText('Dev events (1)').click();
  await expect.poll(logText).toContain('apiKey=[redacted]');
});
