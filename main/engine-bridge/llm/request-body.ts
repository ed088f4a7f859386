import { type ConcreteProtocol, needsCompletionTokens } from '@kivostrell/protocol-proxy/protocols';

export interface LlmMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

interface Completion {
  model: string;
  messages: readonly LlmMessage[];
  maxTokens: number;
  temperature: number | undefined;
}

/** The body of a streaming request, in the protocol's published format. */
export function requestBodyOf(
  protocol: ConcreteProtocol,
  hostname: string,
  { model, messages, maxTokens, temperature }: Completion,
): object {
  const common = { model, stream: true, temperature };
  switch (protocol) {
    case 'anthropic': {
      const system = messages.filter(({ role }) => role === 'system').map(({ content }) => content);
      return {
        ...common,
        max_tokens: maxTokens,
        system: system.join('\n\n') || undefined,
        messages: messages.filter(({ role }) => role !== 'system'),
      };
    }
    case 'openai-chat':
      return {
        ...common,
        ...(needsCompletionTokens(model, hostname)
          ? { max_completion_tokens: maxTokens }
          : { max_tokens: maxTokens }),
        messages,
        stream_options: { include_usage: true },
      };
    case 'openai-responses':
      // 16 is the lowest limit that this protocol accepts.
      return {
        ...common,
        max_output_tokens: Math.max(16, maxTokens),
        input: messages,
        store: false,
      };
  }
}
