import { expect, test, vi } from 'vitest';
import { createAdapter } from './app-adapter.ts';
import { emptyPrompt, type KivoAppManifest } from './app-entry.ts';

const adapterOf = (fields: Partial<KivoAppManifest>) =>
  createAdapter({
    package: { manifest: { id: 'notes', name: {}, ...fields }, html: '<p>', prompt: emptyPrompt() },
    status: 'active',
    installedAt: '',
    updatedAt: '',
  });

test.each([
  [{ schema_version: 2 }, 'v2', ''],
  [{ schema_version: 1, entries: [{ sha256: 'ab' }] }, 'v2', ''],
  [{ schema_version: '2', entries: [] }, 'legacy-json', '<p>'],
])('a manifest with %j is %s', (fields, kind, html) => {
  const adapter = adapterOf(fields);
  expect([adapter.kind, adapter.getPackageForLegacy().html]).toEqual([kind, html]);
});

test('names and revisions fall back instead of failing', async () => {
  const adapter = adapterOf({ name: { en: 'Notes', 'zh-CN': '便签' } });
  expect(['en', 'fr'].map(adapter.getDisplayName)).toEqual(['Notes', '便签']);
  expect(adapterOf({}).getDisplayName()).toBe('notes');
  const files = ['12\n', '-1', 'abc', null];
  vi.stubGlobal('desktopAPI', { kivoagentReadAppFile: async () => files.shift() });
  const revisions = await Promise.all([...files].map(adapter.getRevision));
  expect(revisions).toEqual([12, undefined, undefined, undefined]);
});
