import { expect, test, vi } from 'vitest';
import type { Locale } from '../../../contracts/texts/translator.ts';
import {
  emptyPrompt,
  type KivoAppEntry,
  type KivoAppManifest,
} from '../../store/apps/app-entry.ts';
import { splitIntoSections } from './app-sections.ts';

const manifests: KivoAppManifest[] = [
  { id: 'store', name: 'Store', update_source: { repo: 'makers/apps' } },
  { id: 'copy', name: 'Copy', update_source: { repo: 'Makers/apps' } },
  { id: 'browser', name: 'Web' },
  { id: 'pet', name: { en: ' Pel lory ', 'zh-CN': '宠物' } },
];
const apps = manifests.map(
  (manifest): KivoAppEntry => ({
    package: { manifest, prompt: emptyPrompt() },
    status: 'active',
    installedAt: '',
    updatedAt: '',
  }),
);

test.each<[Locale, string[], string[]]>([
  ['en', ['Pellory', 'Browser', 'Store'], ['Copy']],
  ['zh', ['浏览器', 'Store'], ['Copy', '宠物']],
])(
  'in %s, built-in apps are known by id, source or name and join no group',
  (locale, builtIn, myApps) => {
    vi.stubEnv('VITE_OFFICIAL_APP_REPO', 'makers/apps');
    const customGroups = [{ id: 'work', name: 'Work' }];
    const appGroupMap = { browser: 'work', copy: 'deleted-group' };
    const sections = splitIntoSections(
      { apps, appOrder: [], customGroups, appGroupMap },
      '',
      locale,
    );
    const lists = [sections.builtIn, sections.groups[0]?.apps, sections.myApps];
    expect(lists.map((list) => list?.map(({ name }) => name))).toEqual([builtIn, [], myApps]);
  },
);

test.each([
  ['İstanbul Café', 'istanbul', true],
  ['Cafe\u0301', 'CAFÉ ', true],
  ['Заметки', 'замет', true],
  ['가계부', '가계', true],
  ['Café', 'cafés', false],
])('the app %s is searched by %s', (name, search, isFound) => {
  const manifest: KivoAppManifest = { id: 'one', name };
  const lists = { appOrder: [], customGroups: [], appGroupMap: {} };
  const app = { ...(apps[0] as KivoAppEntry), package: { manifest, prompt: emptyPrompt() } };
  expect(splitIntoSections({ apps: [app], ...lists }, search, 'en').myApps).toHaveLength(
    isFound ? 1 : 0,
  );
});
