// The three protocols in which models are spoken to.

export const concreteProtocols = ['anthropic', 'openai-chat', 'openai-responses'] as const;
export type ConcreteProtocol = (typeof concreteProtocols)[number];
export type Protocol = ConcreteProtocol | 'unknown';

/** The chat endpoint below a base address that ends in its version. */
export const endpointSuffixes: Readonly<Record<ConcreteProtocol, string>> = {
  anthropic: '/messages',
  'openai-chat': '/chat/completions',
  'openai-responses': '/responses',
};

/** How the key is shown to the provider; without a key there is nothing to show. */
export function keyHeaders(protocol: ConcreteProtocol, apiKey: string): Record<string, string> {
  // A header takes nothing else, and the error of a refused one would repeat the key.
  if (!/^[\x20-\x7e]*$/.test(apiKey)) {
    throw new Error('INVALID_KEY: the API key holds a character that no key has');
  }
  if (protocol !== 'anthropic') return apiKey ? { authorization: `Bearer ${apiKey}` } : {};
  return { 'anthropic-version': '2023-06-01', ...(apiKey && { 'x-api-key': apiKey }) };
}
