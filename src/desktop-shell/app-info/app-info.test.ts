import { expect, test } from 'vitest';
import { emptyPrompt } from '../../store/apps/app-entry.ts';
import { readAppInfo } from './app-info.ts';

test('only web addresses become links, and malformed fields are left out', () => {
  const about = {
    homepage: 'file:///etc/passwd',
    repository: 'https://example.com/a',
    highlights: 3,
  };
  const manifest = { id: 'a', name: { en: 'Notes', 'zh-CN': '笔记' }, author: [], about };
  const attribution = { relation: 'ported', name: 'Older notes', url: 'app-launcher://run' };
  const app = {
    package: { manifest, attribution, prompt: emptyPrompt() },
    installedAt: '',
    updatedAt: '',
  };
  expect(readAppInfo({ ...app, status: 'active' }, 'zh')).toMatchObject({
    name: '笔记',
    author: '',
    highlights: [],
    links: [{ kind: 'repository', url: 'https://example.com/a' }],
    origin: { relation: 'ported', name: 'Older notes', url: undefined },
  });
});
