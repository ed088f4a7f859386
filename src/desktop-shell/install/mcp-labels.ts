import {
  type McpProviderLite,
  type McpPublisherTrustLevel,
  toolsOf,
} from '../../../contracts/mcp-export/declaration-lite.ts';
import type { Translate } from '../../texts/catalog.ts';

/** The values for a text that counts the providers' tools. */
export function countTools(providers: McpProviderLite[], t: Translate) {
  const count = toolsOf(providers).length;
  return { count, tools: t(count === 1 ? 'install.tool' : 'install.tools') };
}

/** Undefined for an unknown publisher, which each dialog words in its own way. */
export function trustLabel(level: McpPublisherTrustLevel = 'unknown') {
  return level === 'unknown' ? undefined : (`install.${level}` as const);
}
