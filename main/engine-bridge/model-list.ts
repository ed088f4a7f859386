// Asks a provider which models it has. Providers disagree on the address, so several are tried; a
// picker without a list lets people type the name, so no failure is worth an error.
import type { ModelListRequest } from '../../contracts/ipc/engine.ts';
import { messageOf } from './engine-status.ts';

const answerStartMs = 8000;
const answerMs = 30_000;

/** Ids of models that do something other than chat with tools. */
const MODEL_LIST_EXCLUDE_RE =
  /embedding|whisper|tts|dall-e|davinci|babbage|curie|ada-00|moderation|realtime|audio|gpt-image|chatgpt-image|canary|o200k|transcribe|search-preview|search-api|sora|deep-research|instruct|^ft:|-chat-latest$/i;

export async function fetchModels(request: ModelListRequest): Promise<string[]> {
  const { apiKey, isAnthropic } = request;
  // A damaged key from the store must not get into a header.
  if (!/^[\x20-\x7e]+$/.test(apiKey)) return [];
  const headers: Record<string, string> = isAnthropic
    ? { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' }
    : { authorization: `Bearer ${apiKey}` };
  for (const url of candidateUrls(request)) {
    const response = await get(url, headers);
    if (response?.status === 401 || response?.status === 403) return [];
    const models = filterProviderModels(idsOf(response?.body));
    if (models.length > 0) return models;
  }
  return [];
}

export function candidateUrls({ baseUrl, isAnthropic, modelsUrl }: ModelListRequest): string[] {
  const base = normalizeModelFetchUrl(
    baseUrl.replace(/\/+$/, '').replace(/\/(?:responses|chat\/completions)$/, ''),
  );
  if (!base) return [];
  const candidates = isAnthropic
    ? [normalizeModelFetchUrl(modelsUrl), `${base}/v1/models`, rootModelFetchUrl(base)]
    : [normalizeModelFetchUrl(modelsUrl), `${base}/models`, `${base}/v1/models`];
  return [...new Set(candidates.filter((url) => url !== undefined))];
}

/** The address without user, query, fragment and trailing slash. */
function normalizeModelFetchUrl(raw: string | undefined): string | undefined {
  const text = raw?.trim() ?? '';
  if (!/^https?:\/\//i.test(text) || !URL.canParse(text)) return undefined;
  const { origin, pathname } = new URL(text);
  return origin + pathname.replace(/\/+$/, '');
}

/** Some relays speak a protocol below a path of its own and list their models beside it. */
function rootModelFetchUrl(base: string): string | undefined {
  const { origin, pathname } = new URL(base);
  return pathname === '/' || pathname === '/v1' ? undefined : `${origin}/models`;
}

export function filterProviderModels(ids: readonly string[]): string[] {
  const known = new Set(ids);
  const isSnapshot = (id: string) => {
    const name = /^(.*)-\d{4}-\d{2}-\d{2}$/s.exec(id)?.[1];
    return name !== undefined && known.has(name);
  };
  return ids.filter((id) => !MODEL_LIST_EXCLUDE_RE.test(id) && !isSnapshot(id)).sort();
}

function idsOf(body: unknown): string[] {
  const data = (body as { data?: unknown } | undefined)?.data;
  if (!Array.isArray(data)) return [];
  return data.map((model) => model?.id).filter((id) => typeof id === 'string' && id !== '');
}

/** Nothing when no answer came. The body is there only for a success in JSON. */
async function get(
  url: string,
  headers: Record<string, string>,
): Promise<{ status: number; body?: unknown } | undefined> {
  const patience = new AbortController();
  const timer = setTimeout(() => patience.abort(), answerStartMs);
  try {
    const signal = AbortSignal.any([patience.signal, AbortSignal.timeout(answerMs)]);
    // A key would follow a redirect to another host.
    const response = await fetch(url, { headers, signal, redirect: 'manual' });
    clearTimeout(timer);
    if (response.ok) return { status: response.status, body: await response.json() };
    await response.body?.cancel();
    return { status: response.status };
  } catch (error) {
    console.warn(`[kivoagent] fetch-models failed: ${messageOf(error)}`);
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}
