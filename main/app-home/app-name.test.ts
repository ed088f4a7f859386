import { expect, test } from 'vitest';
import { writeApp } from '../../testing/app-views.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getShellStorage } from '../core/shell-storage.ts';
import { nameOfApp } from './app-name.ts';

const store = (names: string) => getShellStorage().write('kivostrell-app-names-v1', names);

test('an app is called what the user calls it, else by its own name, in each language', async () => {
  const userData = await useTemporaryUserData();
  const own = { en: 'Browser', 'zh-CN': '浏览器' };
  writeApp({ userData }, 'surf', {}, { name: own });
  writeApp({ userData }, 'web', {}, { name: own.en, localized_name: { 'zh-CN': own['zh-CN'] } });
  writeApp({ userData }, 'costs', {}, { name: '记账本', localized_name: { en: 'Ledger' } });
  store(JSON.stringify({ tea: 'Tea', laps: { en: 'Laps', 'zh-CN': '圈数' }, odd: 7 }));
  const cases: [appId: string, en: string, zh: string][] = [
    ['surf', 'Browser', '浏览器'],
    ['web', 'Browser', '浏览器'],
    ['costs', 'Ledger', '记账本'],
    ['tea', 'Tea', 'Tea'],
    ['laps', 'Laps', '圈数'],
    ['odd', 'odd', 'odd'],
    ['toString', 'toString', 'toString'],
  ];
  for (const [appId, ...names] of cases) {
    expect([nameOfApp(appId), nameOfApp(appId, 'zh')], appId).toEqual(names);
  }
  store('no JSON');
  expect(nameOfApp('tea')).toBe('tea');
});
