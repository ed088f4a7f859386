import { expect, test } from 'vitest';
import { explainModelFailure } from './model-failure.ts';

test('a failure of the model is explained by its code, else by its words', () => {
  const cases: [message: string, code: string | undefined, text: RegExp | undefined][] = [
    ['upstream exploded', undefined, /having problems/],
    ['kaboom', 'service_unavailable', /having problems/],
    ['fetch failed', undefined, /cannot be reached/],
    ['invalid api key [key]', 'authentication_error', /needs a valid API key/],
    ['API Error: 402 {"error":{"message":"No money"}}', undefined, /used up/],
    ["EDQUOT: disk quota exceeded, open 'index.html'", 'engine_error', undefined],
    ['Reached maximum number of turns (100)', undefined, undefined],
  ];
  for (const [message, code, text] of cases) {
    const explained = explainModelFailure(message, code, 'en');
    if (text) expect(explained, message).toMatch(text);
    else expect(explained, message).toBeUndefined();
  }
});
