import type { Locale } from '../../../contracts/texts/translator.ts';
import { translators } from '../../texts/catalog.ts';

export function formatTokenCount(count: number): string {
  if (count < 1_000_000) return count.toLocaleString('en-US');
  return `${Number((count / 1_000_000).toFixed(2))}M`;
}

/** Text that is not a time is returned unchanged. */
export function formatLastSeen(time: string, locale: Locale, now = Date.now()): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return time;
  const t = translators[locale];
  const minutes = Math.floor((now - date.getTime()) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 1) return t('official.justNow');
  if (hours < 1) return t('official.minutesAgo', { minutes });
  if (days < 1) return t('official.hoursAgo', { hours });
  if (days < 30) return t('official.daysAgo', { days });
  return date.toLocaleDateString(locale);
}
