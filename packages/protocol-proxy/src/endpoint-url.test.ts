import { expect, test } from 'vitest';
import { endpointUrl } from './endpoint-url.ts';

test('every shape in which a route is stored leads to its one address', () => {
  const cases: [base: string, path: string | undefined, address: string][] = [
    ['https://m.test/v1/', undefined, '/v1/messages'],
    ['https://m.test', '/v1/messages', '/v1/messages'],
    ['https://m.test/openai/v1', '/v1/chat/completions', '/openai/v1/chat/completions'],
    ['https://m.test/openai/v1', 'openai/v1/responses', '/openai/v1/responses'],
    ['https://m.test/api/coding', '/api/coding/v1/messages', '/api/coding/v1/messages'],
    ['https://m.test/api/coding/v3', '/v3/chat/completions', '/api/coding/v3/chat/completions'],
    ['https://m.test/api/v3', '/anthropic/v1/messages', '/api/v3/anthropic/v1/messages'],
    ['https://m.test/v1', '/anthropic/v1/messages', '/anthropic/v1/messages'],
    ['https://m.test/v1/messages', undefined, '/v1/messages'],
  ];
  for (const [base, path, address] of cases) {
    const { pathname } = endpointUrl(base, 'anthropic', path);
    expect(pathname, `${base} and ${path}`).toBe(address);
  }
});
