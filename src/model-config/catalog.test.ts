import { detectProviderByRouteBaseUrl, resolveEndpoint } from '@kivostrell/model-catalog/lookups';
import type { CatalogV1, ProtocolKind } from '@kivostrell/model-catalog/types';
import { expect, test, vi } from 'vitest';
import type { CatalogUpdate } from '../../contracts/ipc/model-route.ts';
import { shippedCatalog, shippedProvider } from '../../testing/shipped-catalog.ts';
import {
  detectLegacyLabelByApiKey,
  filterModelIdsByProvider,
  findKnownProvider,
  findProviderByLegacyLabel,
  modelIds,
  pickFetchedModelId,
  resolveModelFetchEndpoint,
  resolveModelListUrl,
} from './catalog-migration.ts';
import { getOnboardingProviders, useCatalogStore } from './catalog-store.ts';
import { fetchRouteModels } from './route-models.ts';

const { providers } = shippedCatalog;
const ark = 'https://ark.cn-beijing.volces.com';

test('an address, a label or a key finds its provider', () => {
  const cases: [string, string | undefined][] = [
    [`${ark}/api/coding/v3`, 'volcengine-coding'],
    [`${ark}/api/v3/chat`, 'doubao'],
    ['https://platform.deepseek.com/api-docs', 'deepseek'],
    ['https://deepseek.com.relay.test/v1', undefined],
    ['no address', undefined],
  ];
  for (const [url, id] of cases) expect(findKnownProvider(url, providers)?.id, url).toBe(id);
  expect(findProviderByLegacyLabel(providers, '智谱 GLM')?.id).toBe('zhipu');
  expect(findProviderByLegacyLabel(providers, 'GLM (Zhipu)')?.id).toBe('zhipu');
  expect(findProviderByLegacyLabel(providers, '')).toBeUndefined();
  expect(detectLegacyLabelByApiKey('sk-ant-x', providers, 'zh')).toBe('Anthropic (Claude)');
  expect(detectLegacyLabelByApiKey('sk-x', providers, 'zh')).toBeUndefined();
});

test("models are listed in the protocol of the list's address, and a relay only at its own", () => {
  const coding = {
    ...shippedProvider('volcengine-coding'),
    modelsUrl: `${ark}/api/coding/v3/models`,
  };
  expect(resolveModelFetchEndpoint(coding)).toEqual({
    protocol: 'openai-chat',
    baseUrl: `${ark}/api/coding/v3`,
    modelsUrl: `${ark}/api/coding/v3/models`,
  });
  expect(resolveModelFetchEndpoint(coding, 'https://relay.test/api/coding')).toEqual({
    protocol: 'anthropic',
    baseUrl: 'https://relay.test/api/coding',
    modelsUrl: undefined,
  });
  expect(resolveModelFetchEndpoint(shippedProvider('deepseek'))).toMatchObject({
    protocol: 'openai-chat',
    modelsUrl: 'https://api.deepseek.com/models',
  });
  expect(resolveModelListUrl(coding, `${ark}/x`, 'anthropic')).toBe(coding.modelsUrl);
  expect(resolveModelListUrl(coding, 'https://relay.test', 'anthropic')).toBeUndefined();
});

test('an endpoint says whether it speaks the protocol that was asked for', () => {
  const deepseek = shippedProvider('deepseek');
  const sourceOf = (protocol: ProtocolKind) =>
    resolveEndpoint(deepseek, modelIds(deepseek)[0], protocol).source;
  expect(sourceOf('anthropic')).toBe('provider');
  expect(sourceOf('openai-responses')).toBe('provider-default');
});

test('each shipped provider is found at its own addresses, and serves all of its models there', () => {
  for (const provider of providers) {
    for (const { baseUrl } of provider.protocols) {
      expect(detectProviderByRouteBaseUrl(baseUrl, providers)?.id, baseUrl).toBe(provider.id);
    }
    for (const model of modelIds(provider)) {
      expect(resolveEndpoint(provider, model).source, model).not.toBe('provider-default');
    }
  }
});

test('the models of a provider without a list of its own come from the catalog', async () => {
  const fetchModels = vi.fn(async () => ['model-of-another-product']);
  const safeDecryptLoad = async () => ({ ok: true, value: 'key' });
  vi.stubGlobal('desktopAPI', { fetchModels, safeDecryptLoad });
  const stored = new Map([
    ['kivoagent-provider-label', shippedProvider('volcengine-coding').label.en],
    ['kivoagent-base-url', `${ark}/api/coding`],
  ]);
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key), setItem: () => {} });
  useCatalogStore.setState({ catalog: shippedCatalog });
  expect(await fetchRouteModels()).toEqual(modelIds(shippedProvider('volcengine-coding')));
  expect(fetchModels).not.toHaveBeenCalled();
  stored.set('kivoagent-base-url', 'https://relay.test');
  expect(await fetchRouteModels()).toEqual(['model-of-another-product']);
  useCatalogStore.setState({ catalog: null });
  vi.unstubAllGlobals();
});

test('a removed model falls back to its dated successor, unless its name is short', () => {
  const dated = 'doubao-seed-2-0-code-preview-260215';
  expect(pickFetchedModelId('doubao-seed-2.0-code', ['a', dated])).toBe(dated);
  expect(pickFetchedModelId('gpt-4', ['claude-sonnet-4-5', 'gpt-4-turbo'])).toBe(
    'claude-sonnet-4-5',
  );
  expect(pickFetchedModelId('a', ['b', 'a'])).toBe('a');
});

test("filters drop models, a relay ignores the provider's filter, and an invalid pattern is skipped", () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const modelFilter = { allow: ['chat', 'code'], deny: ['-tts(-|$)', 'legacy', '('] };
  const provider = { ...shippedProvider('openai'), modelFilter };
  const ids = ['model-chat', 'model-code-codex', 'model-tts', 'model-legacy-chat', 'model-vision'];
  const globalModelFilter = { deny: ['codex'] };
  const cases: [object, string[]][] = [
    [{}, ['model-chat', 'model-code-codex']],
    [{ globalModelFilter }, ['model-chat']],
    [
      { globalModelFilter, customBaseUrl: 'https://relay.test' },
      ['model-chat', 'model-tts', 'model-legacy-chat', 'model-vision'],
    ],
  ];
  for (const [options, left] of cases) {
    expect(filterModelIdsByProvider(provider, ids, options)).toEqual(left);
  }
});

test('the mirror keeps the newest catalog, whatever the order of arrival', async () => {
  let answer = (_catalog: CatalogV1) => {};
  let push = (_update: CatalogUpdate) => {};
  const get = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  const onUpdate = vi.fn((listener: typeof push) => (push = listener));
  vi.stubGlobal('desktopAPI', { catalog: { get, onUpdate } });
  const { init } = useCatalogStore.getState();
  init();
  init();
  expect(getOnboardingProviders()).toEqual([]);
  const version = (data_version: number) => ({ ...shippedCatalog, data_version });
  push({ catalog: version(7), source: 'cloud' });
  const shown = getOnboardingProviders();
  answer(version(5));
  await new Promise(setImmediate);
  const { catalog, source } = useCatalogStore.getState();
  expect([catalog?.data_version, source]).toEqual([7, 'cloud']);
  expect(getOnboardingProviders()).toBe(shown);
  expect([get, onUpdate].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  expect(await useCatalogStore.getState().refresh()).toMatchObject({
    error: { code: 'CATALOG_API_UNAVAILABLE' },
  });
});
