// The smallest request that shows whether chat works, in each protocol.
import { type ConcreteProtocol, keyHeaders, needsCompletionTokens } from './protocols.ts';
import { type ProviderResponse, type RequestOptions, sendRequest } from './request.ts';

export function sendChatProbe(
  url: URL,
  { protocol, model, apiKey }: { protocol: ConcreteProtocol; model: string; apiKey: string },
  options: RequestOptions,
): Promise<ProviderResponse> {
  const headers = { 'content-type': 'application/json', ...keyHeaders(protocol, apiKey) };
  const body = JSON.stringify(chatRequestOf(protocol, model, url.hostname));
  return sendRequest(url, { method: 'POST', headers, body }, { ...options, maxBytes: 1_000_000 });
}

function chatRequestOf(protocol: ConcreteProtocol, model: string, hostname: string): object {
  const messages = [{ role: 'user', content: 'hi' }];
  switch (protocol) {
    case 'anthropic':
      return { model, max_tokens: 1, messages, stream: false };
    case 'openai-chat':
      return { model, ...tokenLimit(model, hostname), messages, stream: false };
    case 'openai-responses':
      // 16 is the lowest limit that this protocol accepts.
      return { model, max_output_tokens: 16, input: 'hi', stream: false };
  }
}

/** The newer models also need a few reasoning tokens. */
const tokenLimit = (model: string, hostname: string) =>
  needsCompletionTokens(model, hostname) ? { max_completion_tokens: 16 } : { max_tokens: 1 };

export function hasAssistantContent(protocol: ConcreteProtocol, body: unknown): boolean {
  const field = { anthropic: 'content', 'openai-chat': 'choices', 'openai-responses': 'output' };
  const parts = (body as Record<string, unknown> | null | undefined)?.[field[protocol]];
  if (!Array.isArray(parts) || parts.length === 0) return false;
  return protocol !== 'openai-chat' || parts.some((part) => part?.message instanceof Object);
}
