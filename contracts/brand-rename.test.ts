import { randomBytes } from 'node:crypto';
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
    [
      `import '${'../'.repeat(3)}${'modules/'.repeat(9)}QuarnStrell2/quarnagent.js'`,
      `import '${'../'.repeat(3)}${'modules/'.repeat(9)}KivoStrell2/kivoagent.js'`,
    ],
  ] as const;
  for (const [text, renamed] of cases) {
    expect([brandRename(text), brandRename(renamed)]).toEqual([renamed, renamed]);
  }
});

test.each([
  'QuarnStrell\0',
  'quarn is plim, VITE_QV_URL, aqv-x, a.quarn_b',
  'https://api.quarnstrell.ai/ github.com/quarnvelk/quarnagent quarn-files.s3.amazonaws.com',
  'Petr Havelka, Žofie Pavelková',
  `url(data:image/png;base64,AAvelk/VELK+Velk==) "data:image\\/png;base64,a\\/velk\\/Velk="`,
  `{"photo":"${'Ab1/'.repeat(16)}Velk+velk/VELK"}`,
  'Velkommen! velkomstText, velký, Velká, velkou, velikost, velk\\xE1',
])('%j stays as it is', (text) => expect(brandRename(text)).toBe(text));

test('a page with megabytes of data is renamed around them, and quickly', () => {
  const data = randomBytes(3_000_000).toString('base64');
  const page = (name: string) => `${name}<img src="data:image/png;base64,${data}">${data}`;
  const startedAt = process.cpuUsage();
  expect(brandRename(page('QuarnStrell')) === page('KivoStrell')).toBe(true);
  expect(process.cpuUsage(startedAt).user / 1000).toBeLessThan(2000);
});
