// The three wire protocols for model requests.

export const concreteProtocols = ['anthropic', 'openai-chat', 'openai-responses'] as const;
export type ConcreteProtocol = (typeof concreteProtocols)[number];
export type Protocol = ConcreteProtocol | 'unknown';

/** The chat endpoint's path, relative to a base URL that ends in its version. */
export const endpointSuffixes: Readonly<Record<ConcreteProtocol, string>> = {
  anthropic: '/messages',
  'openai-chat': '/chat/completions',
  'openai-responses': '/responses',
};

/** The headers that authenticate a request with the API key, if there is one. */
export function keyHeaders(protocol: ConcreteProtocol, apiKey: string): Record<string, string> {
  // Validate first: the error for an invalid header value would contain the key.
  if (!/^[\x20-\x7e]*$/.test(apiKey)) {
    throw new Error('INVALID_KEY: the API key holds a character that no key has');
  }
  if (protocol !== 'anthropic') return apiKey ? { authorization: `Bearer ${apiKey}` } : {};
  return { 'anthropic-version': '2023-06-01', ...(apiKey && { 'x-api-key': apiKey }) };
}

/**
 * In chat completions newer models reject `max_tokens`, and mostly `temperature` too; others only know that
 * name. Gateways put their own words before the model's.
 */
export const needsCompletionTokens = (model: string, hostname = ''): boolean =>
  hostname.endsWith('.openai.com') || /\b(?:gpt-5|o\d\b)/i.test(model);

/** In its thinking mode each tool call needs `reasoning_content`, also one that another model made. */
export const needsReasoningContent = (model: string): boolean => /deepseek/i.test(model);
