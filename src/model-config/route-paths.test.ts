import { expect, test } from 'vitest';
import { endpointPathForDisplayBase } from './endpoint-paths.ts';
import {
  chooseSelectedProtocolAfterProbe,
  type FullProbeSnapshot,
  type SetupProbeStatus,
  shouldProbeResponsesAfterPrimary,
  shouldShowConnectionProtocolPicker,
  shouldShowNoUsableProtocolWarning,
} from './probe-decisions.ts';
import {
  deriveSdkBaseUrl,
  isWebAddress,
  stripVersionPath,
  toRequestBaseUrl,
} from './route-helpers.ts';

test("an endpoint's path is rebased onto the displayed URL and never escapes it", () => {
  const cases: [base: string, path: string, own: string | undefined, seen: string, is: string][] = [
    ['/compatible/v1', '/chat/completions', undefined, '/compatible', '/v1/chat/completions'],
    ['/compatible', '/compatible/v1/chat', undefined, '/compatible', '/v1/chat'],
    ['/compatible/v1', '/compatible/v1/chat', undefined, '/compatible/v1', '/chat'],
    ['/api/coding/v3', '/api/coding/v3/chat', undefined, '/api/coding', '/v3/chat'],
    ['/anthropic', '/messages', undefined, '/other', '/anthropic/messages'],
    ['', '/api/coding/v1/messages', 'v1//messages/', '/api/coding', '/v1/messages'],
    ['', '/../messages', undefined, '', '/'],
    ['', '/%2e%2E/messages', undefined, '', '/'],
    ['', '/messages', '/%2e%2e/messages', '', '/'],
  ];
  for (const [base, path, endpointPath, seen, expected] of cases) {
    const source = { baseUrl: `https://a.test${base}`, path, endpointPath };
    const result = endpointPathForDisplayBase(source, `https://b.test${seen}`);
    expect(result, `${base} ${path} ${endpointPath}`).toBe(expected);
  }
  const source = { baseUrl: 'no address', path: 'messages/' };
  expect(endpointPathForDisplayBase(source, 'https://b.test/messages')).toBe('/messages');
});

test('base addresses fit the client that uses them', () => {
  const requests: [string, string][] = [
    ['https://a.test/', 'https://a.test/v1'],
    ['https://a.test/v3', 'https://a.test/v3'],
    ['http://localhost:1234', 'http://localhost:1234'],
    ['http://172.31.0.1', 'http://172.31.0.1'],
    ['http://172.32.0.1', 'http://172.32.0.1/v1'],
    ['no address', 'no address'],
  ];
  for (const [seen, expected] of requests) expect(toRequestBaseUrl(seen)).toBe(expected);
  const engine = [
    ['anthropic', '/v1/messages', ''],
    ['anthropic', '/anthropic/v1/messages', '/anthropic'],
    ['openai-chat', 'openai/v1/chat/completions', '/openai/v1'],
    ['openai-responses', '/v1/responses', '/v1'],
    ['openai-chat', '/custom', '/custom'],
  ] as const;
  for (const [protocol, path, end] of engine) {
    expect(deriveSdkBaseUrl('https://a.test/', protocol, path)).toBe(`https://a.test${end}`);
  }
  expect(stripVersionPath(' https://a.test/api/v1/ ')).toBe('https://a.test/api');
  expect(stripVersionPath('https://a.test/api/v3')).toBe('https://a.test/api/v3');
});

test('probe results decide what is offered and chosen', () => {
  const probe = (
    anthropic: SetupProbeStatus,
    chat: SetupProbeStatus,
    responses: SetupProbeStatus = 'idle',
    selected: FullProbeSnapshot['selected'] = 'unknown',
  ): FullProbeSnapshot => ({
    anthropic: { status: anthropic, baseUrl: 'https://a.test' },
    'openai-chat': { status: chat },
    'openai-responses': { status: responses },
    selected,
  });
  const catalog = {
    catalogProtocols: ['anthropic', 'openai-chat'],
    catalogDefaultProtocol: 'openai-chat',
  } as const;
  const choices: [FullProbeSnapshot, object, string, boolean][] = [
    [probe('ok', 'ok', 'idle', 'openai-chat'), {}, 'anthropic', false],
    [probe('reachable-only', 'fail', 'ok'), {}, 'openai-responses', false],
    [probe('fail', 'reachable-only'), {}, 'openai-chat', false],
    [probe('fail', 'catalog'), {}, 'openai-chat', true],
    [probe('ok', 'fail'), catalog, 'openai-chat', false],
    [probe('fail', 'ok', 'idle', 'anthropic'), catalog, 'anthropic', false],
    [probe('ok', 'ok', 'ok', 'openai-responses'), catalog, 'openai-chat', false],
  ];
  for (const [snapshot, options, selected, guessFallback] of choices) {
    expect(chooseSelectedProtocolAfterProbe(snapshot, options)).toEqual({
      selected,
      guessFallback,
    });
  }

  expect(shouldProbeResponsesAfterPrimary(probe('fail', 'reachable-only'))).toBe(true);
  expect(shouldProbeResponsesAfterPrimary(probe('ok', 'fail'))).toBe(false);

  const now = { showProbe: true, isProbing: false };
  const failed = probe('fail', 'fail');
  expect([
    shouldShowConnectionProtocolPicker(failed, now),
    shouldShowConnectionProtocolPicker(failed, { ...now, catalogProtocolCount: 2 }),
    shouldShowConnectionProtocolPicker(probe('catalog', 'idle'), now),
    shouldShowConnectionProtocolPicker(probe('ok', 'ok'), { ...now, isProbing: true }),
  ]).toEqual([false, true, true, false]);
  const tried = { ...now, probeAttempted: true, hasProviderMatch: true };
  expect([
    shouldShowNoUsableProtocolWarning(failed, tried),
    shouldShowNoUsableProtocolWarning(failed, { ...tried, authFailed: true }),
    shouldShowNoUsableProtocolWarning(probe('fail', 'ok'), tried),
  ]).toEqual([true, false, false]);
});

test('a typed address is accepted without its scheme', () => {
  const texts = ['https://a.test/v1', 'localhost:11434', 'a.test/v1 ', 'hello world', ''];
  expect(texts.filter(isWebAddress)).toEqual(texts.slice(0, 3));
});
