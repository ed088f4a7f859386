// Creates a model client for the route that the user has chosen.
import type { LanguageModelV4 } from '@ai-sdk/provider';
import { endpointUrl as joinEndpointUrl } from '@kivostrell/protocol-proxy/endpoint-url';
import { endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import type { EngineLimits, ModelRoute, WireProtocol } from '../interface.ts';
import { adaptRequestBody, reasoningDetailsExtractor, withFinishReason } from './chat-compat.ts';
import { withReasoningText } from './responses-compat.ts';
import { createTransport } from './transport.ts';

/** Used when the route has no base URL. */
const defaultBaseUrls: Readonly<Record<string, string>> = {
  anthropic: 'https://api.anthropic.com/v1',
  openai: 'https://api.openai.com/v1',
  deepseek: 'https://api.deepseek.com/v1',
  google: 'https://generativelanguage.googleapis.com/v1beta/openai',
  kimi: 'https://api.moonshot.cn/v1',
  qwen: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
};

export function protocolOf(route: ModelRoute): WireProtocol {
  const { protocol } = route;
  if (protocol && Object.hasOwn(endpointSuffixes, protocol)) return protocol as WireProtocol;
  return route.provider === 'anthropic' ? 'anthropic' : 'openai-chat';
}

/** The URL that model requests are sent to. */
export function endpointUrl(route: ModelRoute): URL {
  const base = (route.baseUrl || defaultBaseUrls[route.provider] || '').trim();
  if (!URL.canParse(base)) {
    throw new Error(`INVALID_ROUTE: the model route has no usable base address: "${base}"`);
  }
  return joinEndpointUrl(base, protocolOf(route), route.endpointPath);
}

export type StreamingModel = Pick<LanguageModelV4, 'doStream'>;

export function createModel(
  route: ModelRoute,
  timeouts: Pick<EngineLimits, 'answerStartMs' | 'silenceMs'>,
): StreamingModel {
  const transport = createTransport(route, timeouts);
  let client: Promise<StreamingModel> | undefined;
  return {
    async doStream(options) {
      client ??= loadClient(route, transport);
      return (await client).doStream(options);
    },
  };
}

/** The client libraries are slow to load, so only the route's own is imported. */
async function loadClient(route: ModelRoute, transport: typeof fetch): Promise<StreamingModel> {
  const settings = {
    // A placeholder: the transport uses the route's URL.
    baseURL: 'http://model.invalid',
    // Without a key the client libraries would read one from the environment.
    apiKey: route.apiKey || 'none',
    fetch: transport,
  };
  switch (protocolOf(route)) {
    case 'anthropic': {
      const { createAnthropic } = await import('@ai-sdk/anthropic');
      return createAnthropic(settings)(route.model);
    }
    case 'openai-responses': {
      const { createOpenAI } = await import('@ai-sdk/openai');
      return withReasoningText(settings.fetch, (fetch) =>
        createOpenAI({ ...settings, fetch }).responses(route.model),
      );
    }
    case 'openai-chat': {
      const chatSettings = { ...settings, fetch: withFinishReason(settings.fetch) };
      // OpenAI's client sends newer parameters that most compatible servers reject.
      if (endpointUrl(route).hostname.endsWith('.openai.com')) {
        const { createOpenAI } = await import('@ai-sdk/openai');
        return createOpenAI(chatSettings).chat(route.model);
      }
      const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
      return createOpenAICompatible({
        ...chatSettings,
        name: 'model',
        includeUsage: true,
        transformRequestBody: adaptRequestBody,
        metadataExtractor: reasoningDetailsExtractor,
      })(route.model);
    }
  }
}
