// Creates a model client for the route that the user has chosen.
import type { LanguageModelV4 } from '@ai-sdk/provider';
import { findShippedEndpoint } from '@kivostrell/model-catalog/shipped';
import { endpointUrl as joinEndpointUrl } from '@kivostrell/protocol-proxy/endpoint-url';
import { endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import type { EngineLimits, ModelRoute, WireProtocol } from '../interface.ts';
import { adaptRequestBody, reasoningDetailsExtractor, withFinishReason } from './chat-compat.ts';
import { withReasoningText } from './responses-compat.ts';
import { createTransport } from './transport.ts';

export function protocolOf(route: ModelRoute): WireProtocol {
  const { protocol } = route;
  if (protocol && Object.hasOwn(endpointSuffixes, protocol)) return protocol as WireProtocol;
  return route.provider === 'anthropic' ? 'anthropic' : 'openai-chat';
}

/** The URL that model requests are sent to. A route without a base URL leads to the provider's own. */
export function endpointUrl(route: ModelRoute): URL {
  const protocol = protocolOf(route);
  const own = route.baseUrl ? undefined : findShippedEndpoint(route.provider, protocol);
  const base = (route.baseUrl || own?.baseUrl || '').trim();
  if (!URL.canParse(base)) {
    throw new Error(`INVALID_ROUTE: the model route has no usable base address: "${base}"`);
  }
  return joinEndpointUrl(base, protocol, route.endpointPath || own?.path);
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
