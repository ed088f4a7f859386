// How a saved route reads in a list.
import type { SavedModelConfig } from '../../model-config/saved-configs.ts';
import type { Translations } from '../../texts/translations.ts';

const protocolNames: Record<string, string> = {
  anthropic: 'Anthropic',
  'openai-chat': 'OpenAI Chat',
  'openai-responses': 'Responses',
};

export interface SavedConfigMeta {
  model: string;
  protocol: string;
  route: string;
  key: string;
  /** Empty when it was never used. */
  lastUsed: string;
}

export const savedConfigMeta = (entry: SavedModelConfig, t: Translations): SavedConfigMeta => ({
  model: entry.model,
  protocol: protocolNames[entry.protocol ?? ''] ?? t.unknownProtocol,
  route: routeDisplay(entry.baseUrl) || t.defaultEndpoint,
  key: keyDisplay(entry, t),
  lastUsed: formatLastUsed(entry.lastUsedAt, t),
});

export const metaParts = (meta: SavedConfigMeta): string[] => Object.values(meta).filter(Boolean);

function routeDisplay(baseUrl = ''): string {
  const address = baseUrl.trim();
  const url = URL.parse(address);
  // "localhost:8080" parses too, as an address without a host.
  const shown = url?.hostname ? url.hostname + url.pathname : address.replace(/^https?:\/\//i, '');
  return shown.replace(/\/+$/, '');
}

function keyDisplay({ hasKey, keyFingerprint }: SavedModelConfig, t: Translations): string {
  if (!hasKey) return t.noKey;
  return keyFingerprint ? `Key #${keyFingerprint.slice(-4).toUpperCase()}` : t.withKey;
}

function formatLastUsed(lastUsedAt: number, t: Translations): string {
  const date = new Date(lastUsedAt || Number.NaN);
  if (Number.isNaN(date.getTime())) return '';
  const digits = (value: number) => String(value).padStart(2, '0');
  return t.usedOn.replace('%s', `${digits(date.getMonth() + 1)}-${digits(date.getDate())}`);
}
