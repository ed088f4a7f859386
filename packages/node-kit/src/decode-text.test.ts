import { expect, test } from 'vitest';
import { decodeText } from './decode-text.ts';

test('text is decoded by its bytes, and by the language of the system where they leave it open', () => {
  const cases: [hex: string, locale: string, text: string, encoding: string][] = [
    ['efbbbf c3a9', 'en-US', 'é', 'utf-8'],
    ['fffe e900', 'en-US', 'é', 'utf-16le'],
    ['feff 00e9', 'en-US', 'é', 'utf-16be'],
    ['47 72 f6df 65 3b 80', 'de-DE', 'Größe;€', 'windows-1252'],
    // Valid in both encodings.
    ['47 72 f6df 65', 'de-DE', 'Größe', 'windows-1252'],
    ['c4d0 2c c5ae', 'zh-CN', '男,女', 'gb18030'],
    // Banks cut long fields without regard to characters.
    ['d5c5c8fd b7 2c 31', 'en-US', '张三�,1', 'gb18030'],
    ['4d fc 6c 6c 65 72 20 e9 20', 'zh-CN', 'Müller é ', 'windows-1252'],
  ];
  for (const [hex, locale, text, encoding] of cases) {
    const bytes = Buffer.from(hex.replaceAll(' ', ''), 'hex');
    expect(decodeText(bytes, locale), hex).toEqual({ text, encoding });
  }
});
