import { readFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../../../packages/desktop-runtime/src/browser/find-browser.ts';

const source = readFileSync(new URL('sanitize-svg.ts', import.meta.url), 'utf8');

/** Every layer draws the one below it ten times. */
function layersOf(layer: (id: string, content: string) => string, draw: (id: string) => string) {
  const ids = Array.from({ length: 7 }, (_, index) => `l${index}`);
  const layers = ids.map((id, index) =>
    layer(id, index === 0 ? '<path d="M0 0h9v9z"/>' : draw(`l${index - 1}`).repeat(10)),
  );
  return layers.join('') + draw('l6');
}

test('a small icon cannot keep the shell busy drawing it', async () => {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const content = `${stripTypeScriptTypes(source)}; window.sanitizeSvg = sanitizeSvg;`;
  await page.addScriptTag({ type: 'module', content });
  const countElements = (markup: string) =>
    page.evaluate(`sanitizeSvg(${JSON.stringify(markup)}, 'a-').querySelectorAll('*').length`);

  const gradient = '<linearGradient id="g"><stop/></linearGradient><path id="p" fill="url(#g)"/>';
  expect(await countElements(`${gradient}<use href="#p"/><use href="#p"/>`)).toBe(5);
  for (const markup of [
    layersOf(
      (id, content) => `<g id="${id}">${content}</g>`,
      (id) => `<use href="#${id}"/>`,
    ),
    layersOf(
      (id, content) => `<mask id="${id}">${content}</mask>`,
      (id) => `<path d="M0 0h9v9z" mask="url('#${id}')"/>`,
    ),
    '<g id="a"><use href="#a"/></g>',
    Array.from({ length: 4000 }, (_, at) => `<use id="${at}" href="#${at + 1}"/>`).join(''),
  ]) {
    expect(await countElements(markup)).toBe(0);
  }
});
