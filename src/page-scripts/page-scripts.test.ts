import { chromium, type Page } from 'playwright-core';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowser } from '../../packages/desktop-runtime/src/browser/find-browser.ts';
import { buildAboutCardJS } from './about-card.ts';
import { buildInjectedAppAgentFabJS, removeInjectedAppAgentFabJS } from './agent-button.ts';
import {
  buildEditModeInjectionJS,
  buildExitEditModeJS,
  buildRemoveShimmerJS,
  buildShimmerJS,
} from './edit-mode.ts';
import { buildHighlightJS, buildRevealInjection, REVEAL_JS } from './render-animations.ts';

let page: Page;
beforeAll(async () => {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  page = await browser.newPage();
  return () => browser.close();
});
beforeEach(async () => {
  await page.goto('about:blank');
  await page.setContent(`
    <button id="save" onclick="posted.push('app click')">Save</button>
    ${'<div>'.repeat(8)}<span class="note wide">${'x '.repeat(3000)}</span>${'</div>'.repeat(8)}
    ${'<i></i><b></b>'.repeat(150)}
    <script>var posted = [], _parentRef = { postMessage: (data) => posted.push(data) }</script>`);
});

const posted = () => page.evaluate('posted.splice(0)');
const count = (selector: string) => page.locator(selector).count();
const injected = () => count('[id^="__qv_"], [class*="__qv_"]');

test('the picker reports elements instead of clicking them, until Escape', async () => {
  await page.evaluate(buildEditModeInjectionJS());
  await page.evaluate(buildEditModeInjectionJS());
  expect(await injected()).toBe(3);
  await page.locator('#save').click({ force: true });
  expect(await page.locator('#__qv_edit_tooltip__').textContent()).toBe('<button#save>');
  await page.locator('span').click({ force: true, position: { x: 2, y: 8 } });
  await page.locator('#save').press('Enter');
  await page.keyboard.press('Escape');
  const save = { type: 'qv:element-selected', payload: { selector: '#save', tag: 'BUTTON' } };
  expect(await posted()).toMatchObject([
    save,
    {
      payload: {
        selector: 'span.note',
        text: 'x '.repeat(100),
        html: expect.stringMatching(/^.{5000}$/),
        breadcrumbs: ['div', 'div', 'div', 'div', 'div', 'span.note'],
      },
    },
    save,
    { type: 'qv:edit-mode-exit' },
  ]);
  expect(await injected()).toBe(0);
});

test("leaving edit mode removes picker and shimmer, and frees the app's keys", async () => {
  await page.evaluate(buildShimmerJS('#1"); throw 1 //'));
  expect(await injected()).toBe(0);
  await page.evaluate(buildShimmerJS('span'));
  await page.evaluate(buildRemoveShimmerJS());
  await page.evaluate(buildShimmerJS('#save'));
  expect(await page.locator('.__qv_shimmer__').allTextContents()).toEqual(['Save']);
  await page.evaluate(buildEditModeInjectionJS());
  await page.evaluate(buildExitEditModeJS());
  expect(await injected()).toBe(0);
  await page.keyboard.press('Escape');
  await page.locator('#save').press('Enter');
  expect(await posted()).toEqual(['app click']);
});

test('highlight and reveal are bounded and clean up after themselves', async () => {
  expect(buildHighlightJS([])).toBe('');
  const marked =
    await page.evaluate(`${buildHighlightJS(['i', ':::', 'b'])}; ${REVEAL_JS}; ${REVEAL_JS};
    ['i.__qv_highlight__', 'b.__qv_highlight__', '#__qv_reveal_style__', '.__qv_revealing__']
      .map((selector) => document.querySelectorAll(selector).length)`);
  expect(marked).toEqual([150, 50, 1, 2]);
  await expect.poll(injected).toBe(0);

  await page.setContent(`<head>${buildRevealInjection()}</head>
    <body><script>var first = document.documentElement.className</script></body>`);
  expect(await page.evaluate('first')).toBe('__qv_revealing__');
  await expect.poll(injected).toBe(0);
});

test('the about card shows manifest values as text, and toggles', async () => {
  const markup = '<img src=x onerror="posted.push(1)">';
  const script = buildAboutCardJS({
    ...{ appId: 'a', name: markup, version: '2.0.0', author: '', color: 'red; display: none' },
    ...{ description: 'Same', summary: 'Same', highlights: ['Fast'] },
    ...{ highlightsText: 'Highlights', closeText: 'Close', iconUrl: 'data:image/svg+xml,icon' },
    colors: { background: '#fff', text: '#000', mutedText: '#555' },
  });
  await page.evaluate('document.ariaNotify = (text) => posted.push(text)');
  await page.evaluate(script);
  expect(await posted(), 'read aloud').toEqual([`${markup}\nSame\nFast`]);
  expect(await page.getByRole('dialog').textContent()).toBe(`${markup}v2.0.0×SameHighlights•Fast`);
  const tile = page.getByRole('dialog').locator('div').nth(1);
  expect(await tile.evaluate((element) => element.style.backgroundImage)).toContain('svg+xml,icon');
  await page.evaluate(script);
  expect(await injected()).toBe(0);
  await page.evaluate(script);
  await page.keyboard.press('Escape');
  expect(await injected()).toBe(0);
});

test('the agent button exists once and reports its app', async () => {
  await page.evaluate(buildInjectedAppAgentFabJS('notes', 'Old'));
  await page.evaluate(buildInjectedAppAgentFabJS('notes', 'Ask'));
  expect(await injected()).toBe(1);
  await page.getByRole('button', { name: 'Ask' }).click();
  expect(await posted()).toEqual([{ type: 'qv:app-agent-fab-click', payload: { appId: 'notes' } }]);
  await page.evaluate(removeInjectedAppAgentFabJS());
  expect(await injected()).toBe(0);
});
