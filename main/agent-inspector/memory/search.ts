import type { KivoAgentEngine, MemorySearchOptions } from '@kivostrell/kivoagent';
import { messageOf } from '../../../contracts/message-of.ts';
import { isOneOf, isRecord } from '../../../contracts/records.ts';
import { clampLimit, failure, trimToBudget } from './replies.ts';

const SEARCH_RESULT_MAX_ENTRIES = 50;
const maxQueryLength = 1024;
const maxTags = 16;
const maxSourceLength = 256;
const actors = ['user', 'ai', 'curator'] as const;

export async function handleMemorySearch(
  query: unknown,
  opts: unknown,
  engine: Pick<KivoAgentEngine, 'searchMemory'> | undefined,
) {
  if (typeof query !== 'string' || !query.trim()) {
    return failure('query is required (non-empty string)', 'INVALID_ARGS');
  }
  if (query.length > maxQueryLength) {
    return failure(`query too long (max ${maxQueryLength} chars)`, 'INVALID_ARGS');
  }
  if (!engine) {
    return failure(
      'KivoAgent engine not ready — searchMemory unavailable; retry after engine boot',
      'ENGINE_NOT_READY',
    );
  }
  try {
    const all = await engine.searchMemory(query, keepValidOptions(isRecord(opts) ? opts : {}));
    const { items: entries, bytes } = trimToBudget(all.slice(0, SEARCH_RESULT_MAX_ENTRIES));
    return { ok: true as const, entries, truncated: entries.length < all.length, bytes };
  } catch (error) {
    return failure(messageOf(error) || 'searchMemory failed', 'ENGINE_ERROR');
  }
}

function keepValidOptions(given: Record<string, unknown>): MemorySearchOptions {
  const { tags, source, halfLifeDays, mmrLambda } = given;
  const limit = clampLimit(given.limit, SEARCH_RESULT_MAX_ENTRIES);
  const actorWhitelist = Array.isArray(given.actorWhitelist)
    ? given.actorWhitelist.filter((actor) => isOneOf(actors, actor))
    : [];
  return {
    ...(limit && { limit }),
    ...(Array.isArray(tags) && {
      tags: tags.filter((tag) => typeof tag === 'string').slice(0, maxTags),
    }),
    ...(typeof source === 'string' && source.length <= maxSourceLength && { source }),
    ...(typeof halfLifeDays === 'number' && halfLifeDays > 0 && { halfLifeDays }),
    ...(typeof mmrLambda === 'number' && mmrLambda >= 0 && mmrLambda <= 1 && { mmrLambda }),
    ...(given.disableTimeDecay === true && { disableTimeDecay: true }),
    ...(given.disableMMR === true && { disableMMR: true }),
    ...(given.includeInvalid === true && { includeInvalid: true }),
    ...(actorWhitelist.length > 0 && { actorWhitelist }),
  };
}
