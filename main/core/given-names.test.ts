import { afterEach, expect, test, vi } from 'vitest';
import { readGivenNameIn } from './given-names.ts';

const names = {
  tea: 'Tea',
  laps: { en: 'Laps', 'zh-CN': '圈数' },
  odd: 7,
};
let stored: unknown = names;
vi.mock('./main-window.ts', () => ({
  getMainWindow: () => ({
    page: { run: async () => (stored instanceof Error ? Promise.reject(stored) : stored) },
  }),
}));
afterEach(() => {
  stored = names;
});

test('the name that the user gave is found in each language, and only if there is one', async () => {
  const cases: [appId: string, en?: string, zh?: string][] = [
    ['tea', 'Tea', 'Tea'],
    ['laps', 'Laps', '圈数'],
    ['odd'],
    ['other'],
    ['toString'],
  ];
  for (const [appId, ...expected] of cases) {
    const found = [await readGivenNameIn(appId, 'en'), await readGivenNameIn(appId, 'zh')];
    expect(found, appId).toEqual([expected[0], expected[1]]);
  }
  for (stored of [null, 'x', new Error('The page is reloading')])
    expect(await readGivenNameIn('tea', 'en')).toBeUndefined();
});
