import type { Endpoint, ProviderEntry } from '@kivostrell/model-catalog/types';
import { expect, test } from 'vitest';
import type { EngineRouteConfig } from './route-keys.ts';
import { normalizeEngineRouteConfig } from './route-normalization.ts';

const deepSeek = 'https://api.deepseek.com';
const ark = 'https://ark.test';

function provider(host: string, model: string, protocols: Endpoint[]): ProviderEntry {
  const supportedProtocols = protocols.map(({ protocol }) => protocol);
  return {
    id: model,
    matchers: { hosts: [new URL(host).hostname] },
    protocols,
    models: [{ id: model, supportedProtocols, defaultProtocol: 'anthropic' }],
  } as unknown as ProviderEntry;
}

const deepSeekWith = (path: string) => [
  provider(deepSeek, 'm', [
    {
      protocol: 'anthropic',
      baseUrl: `${deepSeek}/anthropic`,
      path: '/anthropic/v1/messages',
      isDefault: true,
    },
    { protocol: 'openai-chat', baseUrl: `${deepSeek}/v1`, path },
  ]),
];
const onArk = (base: string, endpointPath: string) =>
  provider(ark, base, [
    { protocol: 'anthropic', baseUrl: ark + base, path: '/whole', endpointPath, isDefault: true },
    { protocol: 'openai-chat', baseUrl: `${ark}${base}/v3`, path: '/chat/completions' },
  ]);
const catalog = [
  ...deepSeekWith('/v1/chat/completions'),
  onArk('/api/v3', '/anthropic/v1/messages'),
  onArk('/api/coding', '/v1/messages'),
];

type Route = [provider: string, baseUrl?: string, protocol?: string, endpointPath?: string];
const route = ([name, baseUrl, protocol, endpointPath]: Route): EngineRouteConfig => ({
  provider: name,
  model: 'm',
  baseUrl,
  protocol,
  endpointPath,
});

test('stored routes of broken shapes are repaired, chosen protocols stay', () => {
  const drifted: Route = ['openai', `${deepSeek}/v1`, 'anthropic', '/anthropic/v1/messages'];
  const repaired: Route = ['openai', `${deepSeek}/v1`, 'openai-chat', '/chat/completions'];
  const cases: [Route, ProviderEntry[] | undefined, Route | 'unchanged'][] = [
    [repaired, catalog, 'unchanged'],
    [drifted, catalog, repaired],
    [drifted, deepSeekWith('chat/completions'), repaired],
    [drifted, undefined, repaired],
    [
      ['custom', `${deepSeek}/v1/`, 'anthropic', ' /compat/Chat/completions '],
      deepSeekWith(''),
      ['openai', `${deepSeek}/v1/`, 'openai-chat', '/compat/Chat/completions'],
    ],
    [
      ['anthropic', `${deepSeek}/v1`, 'anthropic', '/x'],
      catalog,
      ['anthropic', `${deepSeek}/v1`, 'anthropic', '/anthropic/v1/messages'],
    ],
    [['openai', deepSeek], catalog, ['openai', deepSeek, 'anthropic', '/anthropic/v1/messages']],
    [['openai', deepSeek, 'openai-responses', '/responses'], catalog, 'unchanged'],
    [
      ['anthropic', `${ark}/api/coding`, 'anthropic', '/api/v3/anthropic/v1/messages'],
      catalog,
      ['anthropic', `${ark}/api/coding`, 'anthropic', '/v1/messages'],
    ],
    [
      ['anthropic', `${ark}/api/v3`, 'anthropic', '/api/coding/v1/messages'],
      catalog,
      ['anthropic', `${ark}/api/v3`, 'anthropic', '/anthropic/v1/messages'],
    ],
    [
      ['openai', `${deepSeek}/anthropic`, undefined, '/anthropic/v1/messages'],
      undefined,
      ['openai', `${deepSeek}/v1`],
    ],
    [
      ['anthropic', `${deepSeek}/anthropic/v1/messages`, 'anthropic', '/v1/messages'],
      undefined,
      ['anthropic', `${deepSeek}/anthropic`, 'anthropic', '/anthropic/v1/messages'],
    ],
    [['deepseek', deepSeek], undefined, 'unchanged'],
    [['anthropic', undefined, 'anthropic'], catalog, 'unchanged'],
    [['anthropic', 'https://deepseek.com.test/v1', 'anthropic'], catalog, 'unchanged'],
  ];
  for (const [stored, providers, expected] of cases) {
    const result = normalizeEngineRouteConfig(route(stored), providers);
    expect(result, stored.join(' ')).toEqual(route(expected === 'unchanged' ? stored : expected));
  }
});
