import { expect, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { readGivenNameIn } from './given-names.ts';
import { getShellStorage } from './shell-storage.ts';

const store = (names: string) => getShellStorage().write('kivostrell-app-names-v1', names);

test('the name that the user gave is found in each language, and only if there is one', async () => {
  await useTemporaryUserData();
  expect(await readGivenNameIn('tea', 'en')).toBeUndefined();
  store(JSON.stringify({ tea: 'Tea', laps: { en: 'Laps', 'zh-CN': '圈数' }, odd: 7 }));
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
  store('no JSON');
  expect(await readGivenNameIn('tea', 'en')).toBeUndefined();
});
