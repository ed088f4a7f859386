import { Button } from '@kivostrell/ui';
import { Hourglass } from 'lucide-react';
import { useEffect, useState } from 'react';
import { creationTime } from '../../../store/chat/message.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import type { Translate } from '../../../texts/catalog.ts';
import { type QuotaExceededCardData, quotaResetTime } from '../errors/quota.ts';

export function QuotaExceededCard(props: { data: QuotaExceededCardData; messageId: string }) {
  const t = useT();
  const [mountedAt] = useState(Date.now);
  const [now, setNow] = useState(mountedAt);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 60_000);
    return () => clearInterval(timer);
  }, []);
  const resetTime = quotaResetTime(props.data, creationTime(props.messageId) ?? mountedAt);
  return (
    <div className="notice-card" data-tone="warning">
      <p className="notice-title">
        <Hourglass className="text-warn-text" />
        {t('cards.quotaTitle')}
      </p>
      <p>{resetTime ? countdownText(resetTime - now, t) : t('cards.quotaResetsLater')}</p>
      <Button onClick={() => useUIStore.getState().openKivoAgentSettings()}>
        {t('setup.modelSettings')}
      </Button>
    </div>
  );
}

function countdownText(remainingMs: number, t: Translate): string {
  const minutes = Math.ceil(remainingMs / 60_000);
  if (minutes <= 0) return t('cards.quotaIsReset');
  return t('cards.quotaResetsIn', { hours: Math.floor(minutes / 60), minutes: minutes % 60 });
}
