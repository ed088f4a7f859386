import { cx } from '@kivostrell/ui';
import { WECHAT_LOGIN_EXPIRED, WECHAT_OWNER_UNKNOWN } from '../../../contracts/ipc/wechat.ts';
import { useT } from '../../store/translate.ts';
import type { Translate } from '../../texts/catalog.ts';
import { type Bot, hasUnknownOwner } from './bots.ts';

const tones = {
  good: { dot: 'bg-done', text: 'text-done-text' },
  busy: { dot: 'bg-running', text: 'text-primary' },
  warning: { dot: 'bg-warn', text: 'text-warn-text' },
  bad: { dot: 'bg-danger', text: 'text-danger-text' },
  off: { dot: 'bg-muted', text: 'text-muted' },
};

function translateError(error: string, t: Translate): string {
  if (error === WECHAT_LOGIN_EXPIRED) return t('im.loginExpired');
  return error === WECHAT_OWNER_UNKNOWN ? t('im.loginWithoutOwner') : error;
}

function describe({ status, account }: Bot, t: Translate): [keyof typeof tones, string] {
  if (hasUnknownOwner(status)) return ['warning', t('im.statusOwnerUnknown')];
  switch (status.state) {
    case 'connected':
      return ['good', t('im.statusConnected')];
    case 'connecting':
    case 'reconnecting':
      return ['busy', t('im.statusReconnecting')];
    case 'suspended':
      return ['warning', t('im.statusSuspended')];
    case 'error':
      return ['bad', t('im.statusError', { error: translateError(status.error, t) })];
    case 'stopped':
      return ['off', t('im.statusStopped')];
    case 'idle':
      return ['off', t(account ? 'im.statusConfigured' : 'im.statusIdle')];
  }
}

export function BotStatusBadge({ bot, className }: { bot: Bot; className?: string }) {
  const [tone, label] = describe(bot, useT());
  const { dot, text } = tones[tone];
  return (
    <span className={cx('flex items-baseline gap-1.5 text-left wrap-anywhere', text, className)}>
      <span className={cx('size-2 shrink-0 rounded-full', dot)} />
      {label}
    </span>
  );
}
