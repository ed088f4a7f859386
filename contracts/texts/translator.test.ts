import { expect, test } from 'vitest';
import { createTranslator, defineTexts, type Locale } from './translator.ts';

const files = defineTexts({
  close: { en: 'Close', zh: '关闭' },
  moved: { en: 'Moved {name} to {folder}', zh: '已在 {folder} 放入 {name}' },
  example: '例如 {"a": 1}',
});

test('a text follows the locale, and values are inserted verbatim', () => {
  let locale: Locale = 'en';
  const t = createTranslator({ files }, () => locale);
  expect(t('files.moved', { name: '$& {folder}', folder: 0 })).toBe('Moved $& {folder} to 0');
  expect(t('files.example')).toBe('例如 {"a": 1}');
  locale = 'zh';
  expect(t('files.close')).toBe('关闭');
});

// The compiler checks this test: an expected error that does not occur fails the type check.
test('a wrong key, value or language fails the type check', () => {
  const t = createTranslator({ files }, () => 'en');
  // @ts-expect-error unknown key
  t('files.open');
  // @ts-expect-error missing value
  t('files.moved', { name: 'a' });
  // @ts-expect-error unknown value
  t('files.moved', { name: 'a', folder: 'b', size: 1 });
  // @ts-expect-error missing language
  defineTexts({ open: { en: 'Open' } });
  // @ts-expect-error the languages differ in their placeholders
  defineTexts({ open: { en: 'Open {name}', zh: '打开' } });
});
