import { expect, test } from 'vitest';
import { buildApiEndpointUrl, normalizeOpenAiApiRoot } from './api-endpoint.ts';

const host = 'https://gateway.test';
const build = (base: string | undefined, path?: string) =>
  buildApiEndpointUrl(base, 'https://fallback.test', '/messages', path);

test.each([
  [undefined, undefined, 'https://fallback.test/v1/messages'],
  [host, '  ', `${host}/v1/messages`],
  [` ${host}/v1// `, undefined, `${host}/v1/messages`],
  [`${host}/api/v3`, '/api/v3/chat/completions', `${host}/api/v3/chat/completions`],
  [`${host}/api/v3`, 'chat/completions', `${host}/api/v3/chat/completions`],
  [`${host}/api/coding`, '/api/coding/v1/messages', `${host}/api/coding/v1/messages`],
  [`${host}/api`, '/apix/messages', `${host}/api/apix/messages`],
  [`${host}/v1/text/chat`, '/v1/text/chat', `${host}/v1/text/chat`],
  [host, 'HTTPS://other.test/x?y=1', 'HTTPS://other.test/x?y=1'],
])('base %s with path %s', (base, path, url) => expect(build(base, path)).toBe(url));

test('a malformed route fails without repeating its secrets', () => {
  const refused = 'API base URL must not include credentials, query, or fragment: ';
  expect(() => build('https://me:p@ss@a.test')).toThrow(`${refused}https://***@a.test/v1`);
  expect(() => build(`${host}?key=secret`, '/m')).toThrow(new Error(`${refused}${host}?key=***`));
  expect(() => build(host, 'https://[::1')).toThrow('Invalid endpoint URL override: https://[::1');
  expect(() => build('https://[::1')).toThrow('Invalid API base URL');
});

test('a pasted OpenAI endpoint is cut back to its root', () => {
  for (const base of [`${host}/v1/chat/completions`, `${host}/Responses/`]) {
    expect(normalizeOpenAiApiRoot(base, '')).toBe(`${host}/v1`);
  }
});
