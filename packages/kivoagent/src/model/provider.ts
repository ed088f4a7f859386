// One-off model requests, outside any run.
import type { LanguageModelV4Message } from '@ai-sdk/provider';
import type { ModelRoute } from '../interface.ts';
import { maskKey, toModelError } from './errors.ts';
import { createModel } from './route.ts';

interface ChatRequest {
  model: string;
  messages: { role: 'system' | 'user' | 'assistant'; content: string }[];
  temperature?: number;
  maxTokens?: number;
  /** These requests have no tools, so `none` is the only valid choice. */
  toolChoice?: 'none';
  signal?: AbortSignal;
}

interface ModelProvider {
  provider: { chat(request: ChatRequest): AsyncIterable<{ type: 'text'; text: string }> };
  dispose(): Promise<void>;
}

export async function createProvider(route: Omit<ModelRoute, 'model'>): Promise<ModelProvider> {
  async function* chat({ model, messages, temperature, maxTokens, signal }: ChatRequest) {
    const timeouts = { answerStartMs: 300_000, silenceMs: 90_000 };
    try {
      const { stream } = await createModel({ ...route, model }, timeouts).doStream({
        prompt: messages.map(
          ({ role, content }): LanguageModelV4Message =>
            role === 'system'
              ? { role, content }
              : { role, content: [{ type: 'text', text: content }] },
        ),
        ...(temperature !== undefined && { temperature }),
        ...(maxTokens !== undefined && { maxOutputTokens: maxTokens }),
        ...(signal && { abortSignal: signal }),
      });
      const reader = stream.getReader();
      for (let next = await reader.read(); !next.done; next = await reader.read()) {
        const part = next.value;
        if (part.type === 'error') throw part.error;
        if (part.type === 'text-delta') yield { type: 'text' as const, text: part.delta };
      }
    } catch (error) {
      throw signal?.aborted ? error : maskKey(toModelError(error), route.apiKey);
    }
  }
  return { provider: { chat }, dispose: async () => {} };
}
