// From the model route that a user has chosen to a model that can be called.
import { createAnthropic } from '@ai-sdk/anthropic';
import { createOpenAI } from '@ai-sdk/openai';
import { createOpenAICompatible } from '@ai-sdk/openai-compatible';
import type { LanguageModelV4 } from '@ai-sdk/provider';
import { endpointUrl as joinEndpointUrl } from '@kivostrell/protocol-proxy/endpoint-url';
import { endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import type { EngineLimits, ModelRoute, WireProtocol } from '../interface.ts';
import { createTransport } from './transport.ts';

/** Where a provider lives when the route names no address. */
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

/** The address that a model call goes to. */
export function endpointUrl(route: ModelRoute): URL {
  const base = (route.baseUrl || defaultBaseUrls[route.provider] || '').trim();
  if (!URL.canParse(base)) {
    throw new Error(`INVALID_ROUTE: the model route has no usable base address: "${base}"`);
  }
  return joinEndpointUrl(base, protocolOf(route), route.endpointPath);
}

export function createModel(
  route: ModelRoute,
  patience: Pick<EngineLimits, 'answerStartMs' | 'silenceMs'>,
): LanguageModelV4 {
  const settings = {
    // Never called: the transport knows the address.
    baseURL: 'http://model.invalid',
    // The libraries look for keys in the environment when they get none.
    apiKey: route.apiKey || 'none',
    fetch: createTransport(route, patience),
  };
  switch (protocolOf(route)) {
    case 'anthropic':
      return createAnthropic(settings)(route.model);
    case 'openai-responses':
      return createOpenAI(settings).responses(route.model);
    case 'openai-chat':
      // Only the original knows the parameters of its newer models; the others share the old ones.
      return endpointUrl(route).hostname.endsWith('.openai.com')
        ? createOpenAI(settings).chat(route.model)
        : createOpenAICompatible({ ...settings, name: 'model', includeUsage: true })(route.model);
  }
}
