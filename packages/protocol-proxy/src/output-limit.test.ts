import { expect, test } from 'vitest';
import { readOutputLimit } from './output-limit.ts';

test.each([
  [8192, 'max_tokens: 64000 > 8192, which is the maximum allowed number for a-model-3-20251022'],
  [16384, 'max_tokens is too large: 64000. This model supports at most 16384 completion tokens'],
  [8192, 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]'],
  [11760, 'input length and `max_tokens` exceed context limit: 188240 + 64000 > 200000'],
  [
    31568,
    "'max_tokens' is too large: 64000. This model's maximum context length is 32768 tokens and your request has 1200 input tokens (64000 > 32768 - 1200).",
  ],
  [
    7192,
    "This model's maximum context length is 8192 tokens. However, you requested 65000 tokens (1000 in the messages, 64000 in the completion).",
  ],
  // Here the conversation has to become shorter, not the answer.
  [undefined, 'input length and `max_tokens` exceed context limit: 199500 + 64000 > 200000'],
  [undefined, 'prompt is too long: 210000 tokens > 200000 maximum'],
  [undefined, 'Unsupported parameter: max_tokens'],
])('the output limit is %s in: %s', (limit, message) => {
  expect(readOutputLimit(message, 64_000)).toBe(limit);
});
