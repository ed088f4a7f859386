import type { Protocol } from './protocols.ts';

/** A guess without any request, for when detection times out or every probe fails. */
export function guessProtocolByHost(baseUrl: string): Protocol {
  const text = baseUrl.trim();
  const hostname = URL.parse(text.includes('://') ? text : `https://${text}`)?.hostname;
  if (!hostname) return 'unknown';
  if (/(^|\.)anthropic\.com$/.test(hostname)) return 'anthropic';
  // Nearly every other provider and relay speaks Chat Completions.
  return /(^|\.)openai\.com$/.test(hostname) ? 'openai-responses' : 'openai-chat';
}
