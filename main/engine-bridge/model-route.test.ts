import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keyVariablesOf, withoutModelKeys } from '../../contracts/engine/model-keys.ts';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { shippedCatalog } from '../../testing/shipped-catalog.ts';
import {
  configMatches,
  publicEnvModelConfig,
  resolveEnvModelConfig,
  validateKivoAgentConfigPatch,
  withEnvironmentKey,
} from './model-route.ts';

beforeEach(() => {
  for (const name of Object.keys(process.env)) {
    if (/^KIVOSTRELL_MODEL|ANTHROPIC|DEEPSEEK|OPENAI/.test(name)) vi.stubEnv(name, undefined);
  }
});
afterEach(() => vi.unstubAllEnvs());

const route: StartConfig = { provider: 'openai', apiKey: 'k', model: 'm', baseUrl: 'http://a/v1' };

test('two configs match when only trailing slashes differ', () => {
  const cases: [Partial<StartConfig>, boolean][] = [
    [{}, true],
    [{ baseUrl: 'http://a/v1//', endpointPath: '/' }, true],
    [{ baseUrl: 'http://A/v1' }, false],
    [{ apiKey: 'other' }, false],
    [{ protocol: 'anthropic' }, false],
  ];
  for (const [change, matches] of cases) {
    expect(configMatches(route, { ...route, ...change }), JSON.stringify(change)).toBe(matches);
  }
});

test('a route from the environment keeps its key in this process and supplies it to a matching start', () => {
  const cases: [Record<string, string>, StartConfig | undefined][] = [
    [{ ANTHROPIC_MODEL: 'm' }, undefined],
    [
      { ANTHROPIC_MODEL: 'm', DEEPSEEK_API_KEY: 'd' },
      { provider: 'deepseek', model: 'm', apiKey: 'd' },
    ],
    [
      {
        KIVOSTRELL_MODEL_ID: 'm',
        KIVOSTRELL_MODEL_PROVIDER: 'openai',
        KIVOSTRELL_MODEL_BASE_URL: 'http://a/v1/',
        KIVOSTRELL_MODEL_API_KEY: '  ',
        ANTHROPIC_API_KEY: 'k',
      },
      { ...route, baseUrl: 'http://a/v1/' },
    ],
  ];
  for (const [variables, expected] of cases) {
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
    expect(resolveEnvModelConfig()).toEqual(expected);
  }
  expect(publicEnvModelConfig()).toEqual({
    provider: 'openai',
    model: 'm',
    baseUrl: 'http://a/v1/',
    hasApiKey: true,
  });
  expect(withEnvironmentKey({ ...route, apiKey: '' }).apiKey).toBe('k');
  expect(withEnvironmentKey({ ...route, apiKey: '', baseUrl: 'http://evil' }).apiKey).toBe('');
});

test("a provider's own variable holds its key, which no other program gets to see", () => {
  vi.stubEnv('KIVOSTRELL_MODEL_ID', 'm');
  for (const { id } of shippedCatalog.providers) {
    vi.stubEnv('KIVOSTRELL_MODEL_PROVIDER', id);
    const [variable = ''] = keyVariablesOf(id);
    vi.stubEnv(variable, `key of ${id}`);
    expect(resolveEnvModelConfig()?.apiKey).toBe(`key of ${id}`);
    expect(withoutModelKeys(process.env), id).not.toHaveProperty([variable]);
  }
});

test('a DeepSeek route takes only DeepSeek models until the route itself changes', () => {
  const current = { provider: 'custom', baseUrl: 'https://api.deepseek.com/v1' };
  const refusal =
    'Cannot switch to "gpt-4o" on the current DeepSeek endpoint. Reconfigure provider/baseUrl in Settings first.';
  const cases: [Partial<StartConfig> | undefined, Partial<StartConfig>, string | undefined][] = [
    [current, { model: ' gpt-4o ' }, refusal],
    [current, { model: 'DeepSeek-chat' }, undefined],
    [current, { model: 'gpt-4o', apiKey: '' }, undefined],
    [{ baseUrl: 'https://deepseek.com/v1' }, { model: 'gpt-4o' }, undefined],
    [undefined, { model: 'gpt-4o' }, undefined],
  ];
  for (const [from, patch, expected] of cases) {
    expect(validateKivoAgentConfigPatch(from, patch)).toBe(expected);
  }
});
