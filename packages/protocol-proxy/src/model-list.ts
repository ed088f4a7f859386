// Fetches a provider's model list. Its URL differs between providers, so several are tried.
import { ProtocolProxyError } from './error.ts';
import { type ConcreteProtocol, keyHeaders } from './protocols.ts';
import { isTimeout, type RequestOptions, sendRequest } from './request.ts';

export interface ModelInfo {
  id: string;
}

export interface ModelListOptions extends Partial<RequestOptions> {
  /** The model list URL that the catalog names. It is tried first if the base URL has its origin. */
  modelsUrl?: string | undefined;
}

/** Ids of models that do something other than chat with tools. */
const MODEL_LIST_EXCLUDE_RE =
  /embedding|whisper|tts|dall-e|davinci|babbage|curie|ada-00|moderation|realtime|audio|gpt-image|chatgpt-image|canary|o200k|transcribe|search-preview|search-api|sora|deep-research|instruct|^ft:|-chat-latest$/i;

/**
 * Lists the models that support chat with tools. Throws if the key is rejected or the server is
 * unreachable.
 */
export async function fetchModels(
  baseUrl: string,
  apiKey: string,
  protocol: ConcreteProtocol,
  { timeoutMs = 8000, fetch, modelsUrl }: ModelListOptions = {},
): Promise<ModelInfo[]> {
  const headers = keyHeaders(protocol, apiKey);
  let failure: string | undefined;
  const silentHosts = new Set<string>();
  for (const address of candidateUrls(baseUrl, protocol === 'anthropic', modelsUrl)) {
    const url = new URL(address);
    // It would be silent at its other addresses, too, while the user waits.
    if (silentHosts.has(url.host)) continue;
    try {
      const { status, json } = await sendRequest(url, { headers }, { timeoutMs, fetch });
      if (status === 401 || status === 403) {
        throw new ProtocolProxyError(`The key was refused with status ${status}`, 'FETCH_MODELS');
      }
      const ids = status >= 200 && status < 300 ? filterProviderModels(idsOf(json)) : [];
      if (ids.length > 0) return ids.map((id) => ({ id }));
    } catch (error) {
      if (error instanceof ProtocolProxyError) throw error;
      if (isTimeout(error)) silentHosts.add(url.host);
      failure = isTimeout(error) ? `no answer within ${timeoutMs} ms` : 'no connection';
    }
  }
  if (failure) throw new ProtocolProxyError(`No model list: ${failure}`, 'FETCH_MODELS');
  return [];
}

export function candidateUrls(
  baseUrl: string,
  isAnthropic: boolean,
  modelsUrl?: string | undefined,
): string[] {
  const base = bareUrl(
    baseUrl.replace(/(?<!\/)\/+$/, '').replace(/\/(?:responses|chat\/completions)$/, ''),
  );
  if (!base) return [];
  const listed = bareUrl(modelsUrl);
  // The key is meant for the server behind the base URL, whatever a catalog says.
  const known = listed && new URL(listed).origin === new URL(base).origin ? listed : undefined;
  const candidates = isAnthropic
    ? [known, `${base.replace(/\/v1$/, '')}/v1/models`, listBeside(base)]
    : [known, `${base}/models`, `${base}/v1/models`];
  return [...new Set(candidates.filter((url) => url !== undefined))];
}

/** The address without user, query, fragment and trailing slash. */
function bareUrl(raw: string | undefined): string | undefined {
  const text = raw?.trim() ?? '';
  if (!/^https?:\/\//i.test(text) || !URL.canParse(text)) return undefined;
  const { origin, pathname } = new URL(text);
  return origin + pathname.replace(/(?<!\/)\/+$/, '');
}

/** Some relays serve a protocol under a subpath but list their models at the host's root. */
function listBeside(base: string): string | undefined {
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
