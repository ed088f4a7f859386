// Reminds the user, once per expiry, an hour before a share ends.
import type { ShareRegistration } from '../../contracts/ipc/share.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { findDesktop } from '../core/desktop.ts';
import { showMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { pushToShell } from '../ipc/push.ts';

const REFRESH_INTERVAL_MS = 30_000;
const REMINDER_LEAD_MS = 3_600_000;

export class ExpiryReminder {
  readonly #listShares: () => ShareRegistration[];
  readonly #remind: (share: ShareRegistration) => void;
  /** By shortcode, the expiry that the user has been reminded of. */
  #reminded = new Map<string, number>();
  #timer: NodeJS.Timeout | undefined;

  constructor(listShares: () => ShareRegistration[], remind: (share: ShareRegistration) => void) {
    this.#listShares = listShares;
    this.#remind = remind;
  }

  /** Call whenever the shares change. */
  refresh(): void {
    clearTimeout(this.#timer);
    const before = this.#reminded;
    this.#reminded = new Map();
    const waitsMs: number[] = [];
    for (const share of this.#listShares()) {
      const waitMs = share.expiresAt - REMINDER_LEAD_MS - Date.now();
      if (waitMs > 0) {
        waitsMs.push(waitMs);
        continue;
      }
      this.#reminded.set(share.shortcode, share.expiresAt);
      if (share.expiresAt > (before.get(share.shortcode) ?? 0)) this.#remind(share);
    }
    if (waitsMs.length === 0) return;
    // Short waits only: a timer stands still during sleep, and overflows after 24 days.
    const nextMs = Math.min(REFRESH_INTERVAL_MS, ...waitsMs);
    this.#timer = setTimeout(() => this.refresh(), nextMs).unref();
  }
}

const texts = {
  en: (name: string) => ({
    title: `Share for "${name}" expires in 1 hour`,
    body: 'Click the notification to open the main window to renew or stop.',
  }),
  zh: (name: string) => ({
    title: `应用 ${name} 的分享将在 1 小时后失效`,
    body: '点击此通知可打开主窗口续期或停止分享。',
  }),
};

export function remindOfExpiry({ appId, shortcode, expiresAt }: ShareRegistration): void {
  pushToShell('share:expiry-reminder', { appId, shortcode, expiresAt, ts: Date.now() });
  notify(appId).catch(() => {});
}

async function notify(appId: string): Promise<void> {
  const locale = await readMainWindowLocale();
  const onClick = () => void showMainWindow().catch(() => {});
  findDesktop()?.notify({ ...texts[locale](nameOfApp(appId, locale)), onClick });
}
