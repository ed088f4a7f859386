import { expect, test } from 'vitest';
import { brandRename } from './brand-rename.ts';

test('former brand names are rewritten, and a second pass changes nothing', () => {
  const cases = [
    ['QuarnVelk QUARNVELK Velk velkApp', 'KivoStrell KIVOSTRELL Kivo kivoApp'],
    ['window.quarnstrell app.local.quarnrec', 'window.kivostrell app.local.kivorec'],
    ['plim-bridge --qv-chat QV_KEY a.quarn', 'kivo-bridge --kivo-chat KIVO_KEY a.kivo'],
    ['quarnstrell.ai.state ~/.quarnvelk/', 'kivostrell.ai.state ~/.kivostrell/'],
    [
      'Chat with Quarn, Quarn apps, 夸恩\n  Quarn \r\n',
      'Chat with KivoStrell, Kivo apps, Kivo\n  Kivo \r\n',
    ],
    ['/Quarn(?:Agent|Strell)/', '/Kivo(?:Agent|Strell)/'],
  ] as const;
  for (const [text, renamed] of cases) {
    expect([brandRename(text), brandRename(renamed)]).toEqual([renamed, renamed]);
  }
});

test.each([
  'QuarnStrell\0',
  'quarn is plim, VITE_QV_URL, aqv-x, a.quarn_b',
  'https://api.quarnstrell.ai/ github.com/quarnvelk/quarnagent quarn-files.s3.amazonaws.com',
  'Velkommen! velkomstText, velký, Velká, velkou, velikost, velk\\xE1',
])('%j stays as it is', (text) => expect(brandRename(text)).toBe(text));
