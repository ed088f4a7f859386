import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openShellApi, type ShellApi } from '../../testing/shell-api.ts';
import type { SavedModelConfig } from './saved-config-list.ts';
import {
  deleteSavedConfig,
  getSavedConfigApiKey,
  loadSavedConfigs,
  renameSavedConfig,
  type SavedConfigRouteFields,
  upsertSavedConfig,
} from './saved-configs.ts';

let shell: ShellApi;
beforeEach(() => {
  shell = openShellApi();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => shell.close());

const route: SavedConfigRouteFields = {
  provider: 'openai',
  model: 'm',
  baseUrl: 'https://a.test/v1',
  protocol: 'openai-chat',
  endpointPath: '/v1/chat/completions',
  connectionMode: 'proxy',
  configMode: 'connection',
  providerLabel: 'Relay',
};

const readList = async (): Promise<string> => {
  const answer = await shell.api.safeDecryptLoad?.('kivoagent', 'saved-configs');
  return (answer?.ok && answer.value) || '[]';
};
const writeList = (list: Partial<SavedModelConfig>[]) =>
  shell.api.safeEncryptStore?.('kivoagent', 'saved-configs', JSON.stringify(list));
const entries = async () =>
  (await loadSavedConfigs()).map(({ model, label }) => `${model}: ${label}`);

test('a route that worked is one entry per URL, model and key, and never contains the key', async () => {
  await upsertSavedConfig(route, 'secret-1');
  const [first] = await loadSavedConfigs();
  if (!first) throw new Error('nothing saved');
  await renameSavedConfig(first.id, 'Mine');
  await upsertSavedConfig(
    { ...route, baseUrl: 'https://a.test/v1/', providerLabel: 'B' },
    'secret-1',
  );
  const [again] = await loadSavedConfigs();
  expect(again).toMatchObject({ id: first.id, createdAt: first.createdAt, label: 'Mine' });
  // Concurrent saves: none may be lost.
  await Promise.all([
    upsertSavedConfig(route, 'secret-2'),
    upsertSavedConfig({ ...route, protocol: 'anthropic' }, 'secret-1'),
    upsertSavedConfig({ ...route, model: 'n' }),
  ]);
  const all = await loadSavedConfigs();
  const keys = await Promise.all(all.map(({ id }) => getSavedConfigApiKey(id)));
  expect(keys.toSorted()).toEqual(['', 'secret-1', 'secret-1', 'secret-2']);
  expect(await readList()).not.toContain('secret');
  await deleteSavedConfig(first.id);
  expect(await getSavedConfigApiKey(first.id)).toBe('');
  expect(await loadSavedConfigs()).toHaveLength(3);
});

test('old entries without a protocol merge into their successors', async () => {
  const old = { ...route, hasKey: true, label: 'Old', protocol: undefined };
  await writeList([
    { ...old, id: 'old', provider: 'custom', createdAt: 1, lastUsedAt: 3 },
    { ...route, id: 'new', hasKey: true, label: 'New', createdAt: 2, lastUsedAt: 2 },
    { ...old, id: 'lost', createdAt: 5, lastUsedAt: 1 },
  ]);
  await shell.api.safeEncryptStore?.('kivoagent', 'api-key-preset-old', 'k');
  await shell.api.safeEncryptStore?.('kivoagent', 'api-key-preset-new', 'k');
  const { provider, protocol, endpointPath } = route;
  const folded = { id: 'new', provider, protocol, endpointPath, createdAt: 1, lastUsedAt: 3 };
  expect(await loadSavedConfigs()).toMatchObject([folded, { id: 'lost' }]);
  // The rewrite is queued, so a concurrent save is kept.
  await upsertSavedConfig({ ...route, model: 'n' }, 'k');
  expect(JSON.parse(await readList())).toHaveLength(3);
});

test('a history that cannot be read is not overwritten, a corrupt one is reset', async () => {
  await upsertSavedConfig(route, 'k');
  const load = shell.api.safeDecryptLoad;
  const failures = [
    async () => ({ ok: false, error: 'locked' }) as const,
    () => Promise.reject(new Error('gone')),
  ];
  for (const failure of failures) {
    shell.api.safeDecryptLoad = failure;
    await upsertSavedConfig({ ...route, model: 'n' }, 'k');
    expect(await loadSavedConfigs()).toEqual([]);
  }
  shell.api.safeDecryptLoad = load;
  expect(await entries()).toEqual(['m: Relay · m']);
  await shell.api.safeEncryptStore?.('kivoagent', 'saved-configs', '[{"broken');
  expect(await entries()).toEqual([]);
  await upsertSavedConfig({ ...route, model: 'n' }, 'k');
  expect(await entries()).toEqual(['n: Relay · n']);
});
