import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { fetchModels as askForModels } from '@kivostrell/protocol-proxy/model-list';
import type { ModelListRequest } from '../../contracts/ipc/engine.ts';
import { messageOf } from '../../contracts/message-of.ts';

/** A picker without a list lets people type the name, so no failure is worth an error. */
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
