import { isLoopbackHost } from '@kivostrell/node-kit/loopback-host';
import type { ShareModeAlias, ShareRegistrationOptions } from '../../../contracts/ipc/share.ts';
import { isRecord } from '../../../contracts/records.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';

/** The tabs of a browser-style app are views of the desktop, without which its page is empty. */
export const canBeShared = (app: KivoAppEntry): boolean => !app.package.manifest.webview_config;

export const DAY_MS = 24 * 60 * 60_000;

/** `never` sends no lifetime, so the relay's default applies. */
export const SHARE_WIZARD_TTL_OPTIONS = [
  { id: '24h', ttlMs: DAY_MS },
  { id: '7d', ttlMs: 7 * DAY_MS },
  { id: 'never', ttlMs: null },
] as const;

/** Visitors of an app that several people are to use would enter everything for nothing in any other mode. */
export function suggestShareMode({ package: { manifest } }: KivoAppEntry): ShareModeAlias {
  const { sharing } = manifest;
  return isRecord(sharing) && sharing.share_mode === 'collab' ? 'collab' : 'readonly';
}

export interface WizardState {
  shareMode: ShareModeAlias;
  ttlId: (typeof SHARE_WIZARD_TTL_OPTIONS)[number]['id'];
  pin: string;
}

export function buildShareChoice(state: WizardState): ShareRegistrationOptions {
  const ttlMs = SHARE_WIZARD_TTL_OPTIONS.find(({ id }) => id === state.ttlId)?.ttlMs;
  const pin = state.pin.trim();
  return { shareMode: state.shareMode, ...(ttlMs && { ttlMs }), ...(pin && { pin }) };
}

export function countdownBadgeLabel(
  expiresAt: number,
  now: number,
  texts: { suffix: string; expired: string },
): string {
  if (expiresAt <= now) return texts.expired;
  const left = Math.floor((expiresAt - now) / 60_000);
  const [hours, minutes] = [Math.floor(left / 60), left % 60];
  const headline = hours > 0 ? `${hours}:${String(minutes).padStart(2, '0')}` : `${minutes}m`;
  return `${headline} ${texts.suffix}`;
}

/** Such a link would open the receiver's own computer. */
export const isLoopbackLink = (link: string): boolean =>
  isLoopbackHost(URL.parse(link)?.hostname ?? '');
