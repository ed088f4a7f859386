import { expect, test } from 'vitest';
import { chooseLocale } from './choose-locale.ts';

test('a chosen language wins over those of the browser', () => {
  const cases: [string | null, string[], string][] = [
    ['zh', ['en-US'], 'zh'],
    ['en', ['zh-CN'], 'en'],
    ['fr', ['zh_TW'], 'zh'],
    [null, ['fr', 'ZH'], 'zh'],
    [null, ['zhx'], 'en'],
    [null, [], 'en'],
  ];
  for (const [stored, languages, locale] of cases) {
    expect(chooseLocale(stored, languages), `${stored} ${languages}`).toBe(locale);
  }
});
