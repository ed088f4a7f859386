// The smallest request that shows whether chat works, in each protocol.
import type { ConcreteProtocol } from '@kivostrell/protocol-proxy/protocols';
import { isRecord } from '../../contracts/records.ts';

export function chatRequestOf(protocol: ConcreteProtocol, model: string, hostname: string): object {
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

/** Newer models reject `max_tokens` and need a few reasoning tokens; others only know that name. */
const tokenLimit = (model: string, hostname: string) =>
  hostname.endsWith('.openai.com') || /(^|\/)(gpt-5|o\d)/i.test(model)
    ? { max_completion_tokens: 16 }
    : { max_tokens: 1 };

export function hasAssistantContent(protocol: ConcreteProtocol, body: unknown): boolean {
  if (!isRecord(body)) return false;
  const parts = {
    anthropic: body.content,
    'openai-chat': body.choices,
    'openai-responses': body.output,
  }[protocol];
  if (!Array.isArray(parts) || parts.length === 0) return false;
  return (
    protocol !== 'openai-chat' || parts.some((part) => isRecord(part) && isRecord(part.message))
  );
}
