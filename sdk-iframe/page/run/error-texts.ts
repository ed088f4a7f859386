import type { RunEventPayloads } from '../../../contracts/authoring/run-events.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { RequestRefused } from '../server-api.ts';
import { t } from '../texts/catalog.ts';

const lockError =
  /\b(E_LOCKED|locked)\b|already running|running director session|another lease is active|app is leased/i;

/** For a failed request to start or follow a run. */
export function formatClientErrorMessage(error: unknown): string {
  const reason = messageOf(error);
  if (/missing ANTHROPIC_API_KEY/i.test(reason)) return t('chat.missingKey');
  if (lockError.test(reason)) return t('chat.locked');
  const isExplained = error instanceof RequestRefused;
  return isExplained ? `${t('chat.failed')}\n${t('chat.reason', { reason })}` : t('chat.failed');
}

/** For an `error` event. */
export function formatRunErrorMessage({ reason, message }: RunEventPayloads['error']): string {
  if (reason === 'director_lock_timeout' || lockError.test(message)) return t('chat.lockTimedOut');
  if (reason === 'continuation_nudge_limit') return t('chat.noProgress');
  return message || t('chat.failed');
}
