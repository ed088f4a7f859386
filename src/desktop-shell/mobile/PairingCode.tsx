import { Button, cx } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import { type PendingAuth, useDeviceStore } from '../../store/device-store.ts';
import { useT } from '../../store/translate.ts';
import { QRCodeSVG } from '../qr-code/QRCodeSVG.tsx';

export function PairingCode() {
  const t = useT();
  const { pendingAuth, authorizing, requestAuthorize } = useDeviceStore();
  const waiting = authorizing ? (
    <p className="grid size-50 place-items-center text-muted">{t('mobile.generating')}</p>
  ) : (
    <Button onClick={requestAuthorize}>{t('mobile.generateQr')}</Button>
  );
  return (
    <div className="flex flex-col items-center gap-3 py-6 text-center">
      {pendingAuth ? <ExpiringCode key={pendingAuth.mobileToken} {...pendingAuth} /> : waiting}
      <p className="text-xs text-muted">{t('mobile.qrInstructions')}</p>
    </div>
  );
}

function ExpiringCode({ qrPayload, expiresAt }: PendingAuth) {
  const t = useT();
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  const hasExpired = expiresAt <= now;
  const seconds = Math.floor((expiresAt - now) / 1000);
  const time = `${Math.floor(seconds / 60)}:${`${seconds % 60}`.padStart(2, '0')}`;
  return (
    <>
      <div className="relative grid place-items-center rounded-xl bg-card p-4">
        <div className={cx(hasExpired && 'opacity-30')}>
          <QRCodeSVG
            data={qrPayload}
            label={t('mobile.qrLabel')}
            size={200}
            foreground="currentColor"
            background="transparent"
          />
        </div>
        {hasExpired && (
          <Button className="absolute" onClick={useDeviceStore.getState().requestAuthorize}>
            {t('mobile.refreshQr')}
          </Button>
        )}
      </div>
      {!hasExpired && <p className="text-muted">{t('mobile.qrExpiresIn', { time })}</p>}
    </>
  );
}
