import { toEngineLocale } from '../../../../contracts/locales.ts';
import type {
  MarketFamily,
  MarketplaceInstallProgress,
} from '../../../../contracts/marketplace/records.ts';
import type { Locale } from '../../../../contracts/texts/translator.ts';
import type { Translate } from '../../../texts/catalog.ts';

/** The family with its title and description in the user's language, if its package has them. */
export function translateFamily(family: MarketFamily, locale: Locale): MarketFamily {
  const language = toEngineLocale(locale);
  return {
    ...family,
    title: family.localized_title?.[language] || family.title,
    description: family.localized_description?.[language] || family.description,
  };
}

const MONTH_AND_DAY = { month: 'short', day: 'numeric' } as const;

export const formatDate = (time: string, locale: Locale) =>
  formatTime(time, locale, { year: 'numeric', ...MONTH_AND_DAY });

export const formatShort = (time: string, locale: Locale) =>
  formatTime(time, locale, MONTH_AND_DAY);

function formatTime(time: string, locale: Locale, options: Intl.DateTimeFormatOptions): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return time.slice(0, 10);
  return date.toLocaleDateString(locale, options);
}

export function formatBytes(bytes: number): string {
  if (bytes < 1024) return `${Math.round(bytes)} B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

const PHASE_TEXTS = {
  download: 'marketBrowse.phaseDownload',
  install: 'marketBrowse.phaseInstall',
  done: 'marketBrowse.phaseDone',
  error: 'marketBrowse.phaseError',
} as const;

export function installProgressLabel({ phase, percent }: MarketplaceInstallProgress, t: Translate) {
  const word = t(PHASE_TEXTS[phase]);
  return percent === null ? word : `${word} ${Math.round(percent)}%`;
}

export function formatInstallProgressMetrics(progress: MarketplaceInstallProgress, t: Translate) {
  if (progress.phase !== 'download') return '';
  const { downloaded_bytes: downloaded, total_bytes: total, speed_bps: speed } = progress;
  const rate = isPositive(speed) ? `${formatBytes(speed)}/s` : t('marketBrowse.calculatingSpeed');
  if (!isNumber(downloaded)) return rate;
  const size = isPositive(total) ? formatBytes(total) : t('marketBrowse.unknownSize');
  return `${formatBytes(Math.max(0, downloaded))} / ${size} · ${rate}`;
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isPositive = (value: unknown): value is number => isNumber(value) && value > 0;
