import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { fetchModels as askForModels } from '@kivostrell/protocol-proxy/model-list';
import type { ModelListRequest } from '../../contracts/ipc/engine.ts';
import { messageOf } from '../../contracts/message-of.ts';

/** Never throws: without a list, the model picker lets the user type a name. */
export async function fetchModels(request: ModelListRequest): Promise<string[]> {
  const { baseUrl, apiKey, isAnthropic, modelsUrl } = request;
  if (!apiKey) return [];
  try {
    const protocol = isAnthropic ? 'anthropic' : 'openai-chat';
    const options = { modelsUrl, timeoutMs: 8000, fetch: fetchThroughProxy };
    const models = await askForModels(baseUrl, apiKey, protocol, options);
    return models.map(({ id }) => id);
  } catch (error) {
    console.warn(`[kivoagent] fetch-models failed: ${messageOf(error)}`);
    return [];
  }
}
