import { Button, IconButton, Popover } from '@kivostrell/ui';
import { Check, ChevronDown, ClockPlus, Copy, KeyRound } from 'lucide-react';
import { useEffect, useReducer, useState } from 'react';
import type { ShareRegistration } from '../../../contracts/ipc/share.ts';
import { useT } from '../../store/translate.ts';
import { useCopy } from '../chat/use-copy.ts';
import { ActivityDialog, RecentActivityPanel } from './RecentActivityPanel.tsx';
import { COPIED_SHOWN_MS, ShareLinks } from './ShareLinks.tsx';
import { countdownBadgeLabel } from './share-rules.ts';

const COUNTDOWN_TICK_MS = 60_000;

interface ActiveShareControlsProps {
  registration: ShareRegistration;
  isBusy: boolean;
  onRenew(): void;
  onRotate(): void;
}

/** The part of the link bar that exists only while the app is shared. */
export function ActiveShareControls(props: ActiveShareControlsProps) {
  const { registration, isBusy, onRenew, onRotate } = props;
  const { link, shortcode, expiresAt } = registration;
  const t = useT();
  const [isCopied, copy] = useCopy(COPIED_SHOWN_MS);
  const [open, setOpen] = useState<'details' | 'activity'>();
  return (
    <>
      <Button tone="quiet" size="sm" icon={isCopied ? Check : Copy} onClick={() => copy(link.wan)}>
        {t(isCopied ? 'share.copied' : 'share.copy')}
      </Button>
      <Popover
        label={t('shareBar.more')}
        trigger={<IconButton icon={ChevronDown} label={t('shareBar.more')} />}
        align="end"
        className="flex max-h-(--available-height) w-100 max-w-none flex-col gap-2 overflow-y-auto p-3"
        open={open === 'details'}
        onOpenChange={(isOpen) => setOpen(isOpen ? 'details' : undefined)}
      >
        <ShareLinks link={link} />
        <RecentActivityPanel shortcode={shortcode} onViewAll={() => setOpen('activity')} />
      </Popover>
      <Countdown expiresAt={expiresAt} />
      <IconButton icon={ClockPlus} label={t('shareBar.renew')} isBusy={isBusy} onClick={onRenew} />
      <IconButton icon={KeyRound} label={t('shareBar.rotate')} isBusy={isBusy} onClick={onRotate} />
      {open === 'activity' && (
        <ActivityDialog shortcode={shortcode} onClose={() => setOpen(undefined)} />
      )}
    </>
  );
}

function Countdown({ expiresAt }: { expiresAt: number }) {
  const t = useT();
  const [, tick] = useReducer((count) => count + 1, 0);
  useEffect(() => {
    const timer = setInterval(tick, COUNTDOWN_TICK_MS);
    return () => clearInterval(timer);
  }, []);
  const texts = { suffix: t('shareBar.countdownSuffix'), expired: t('shareBar.countdownExpired') };
  return (
    <span className="px-1.5 text-muted tabular-nums">
      {countdownBadgeLabel(expiresAt, Date.now(), texts)}
    </span>
  );
}
