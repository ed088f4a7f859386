import { hasAssistantContent, sendChatProbe } from './chat-request.ts';
import { endpointUrl } from './endpoint-url.ts';
import { ProtocolProxyError } from './error.ts';
import { fetchModels, type ModelInfo } from './model-list.ts';
import type { ConcreteProtocol } from './protocols.ts';
import { type Fetch, isTimeout } from './request.ts';

export interface TestConnectionConfig {
  baseUrl: string;
  apiKey: string;
  protocol: ConcreteProtocol;
  /** Needed only when the provider lists no models. */
  model?: string | undefined;
  endpointPath?: string | undefined;
  timeoutMs?: number | undefined;
}

export type TestConnectionResult =
  { ok: true; via: 'models' | 'chat'; models: ModelInfo[] } | { ok: false; error: string };

/** Tries the model list, which is free, and then a one-token chat. Throws if nothing answers. */
export async function testConnection(
  config: TestConnectionConfig,
  fetch?: Fetch,
): Promise<TestConnectionResult> {
  const { baseUrl, apiKey, protocol, model, endpointPath, timeoutMs = 8000 } = config;
  const options = { timeoutMs, fetch };
  let listError = 'The provider lists no models';
  try {
    const models = await fetchModels(baseUrl, apiKey, protocol, options);
    if (models.length > 0) return { ok: true, via: 'models', models };
  } catch (error) {
    // Some keys may chat but not list models.
    listError = (error as Error).message;
  }
  if (!model) return { ok: false, error: listError };

  const url = endpointUrl(baseUrl, protocol, endpointPath);
  const { status, json } = await sendChatProbe(url, { protocol, model, apiKey }, options).catch(
    (cause) => {
      const reason = isTimeout(cause) ? `no answer within ${timeoutMs} ms` : 'no connection';
      throw new ProtocolProxyError(`The test failed: ${reason}`, 'CONNECTION_FAILED', { cause });
    },
  );
  if (status !== 200) return { ok: false, error: `The chat was refused with status ${status}` };
  return hasAssistantContent(protocol, json)
    ? { ok: true, via: 'chat', models: [] }
    : { ok: false, error: 'The answer is not in this protocol' };
}
