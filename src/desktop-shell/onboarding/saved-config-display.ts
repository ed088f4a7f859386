// Formats a saved config for display in a list.
import { withoutEndSlashes } from '../../../contracts/end-slashes.ts';
import type { SavedModelConfig } from '../../model-config/saved-configs.ts';
import type { Translate } from '../../texts/catalog.ts';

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

export const savedConfigMeta = (entry: SavedModelConfig, t: Translate): SavedConfigMeta => ({
  model: entry.model,
  protocol: protocolNames[entry.protocol ?? ''] ?? t('setup.unknownProtocol'),
  route: routeDisplay(entry.baseUrl) || t('setup.defaultEndpoint'),
  key: keyDisplay(entry, t),
  lastUsed: formatLastUsed(entry.lastUsedAt, t),
});

export const metaParts = (meta: SavedConfigMeta): string[] => Object.values(meta).filter(Boolean);

function routeDisplay(baseUrl = ''): string {
  const address = baseUrl.trim();
  const url = URL.parse(address);
  // "localhost:8080" parses too, as an address without a host.
  const shown = url?.hostname ? url.hostname + url.pathname : address.replace(/^https?:\/\//i, '');
  return withoutEndSlashes(shown);
}

function keyDisplay({ hasKey, keyFingerprint }: SavedModelConfig, t: Translate): string {
  if (!hasKey) return t('setup.noKey');
  return keyFingerprint
    ? t('setup.keyFingerprint', { digits: keyFingerprint.slice(-4).toUpperCase() })
    : t('setup.withKey');
}

function formatLastUsed(lastUsedAt: number, t: Translate): string {
  const date = new Date(lastUsedAt || Number.NaN);
  if (Number.isNaN(date.getTime())) return '';
  const digits = (value: number) => String(value).padStart(2, '0');
  return t('setup.usedOn', { date: `${digits(date.getMonth() + 1)}-${digits(date.getDate())}` });
}
