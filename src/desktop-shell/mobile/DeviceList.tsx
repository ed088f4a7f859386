import { Button, cx } from '@kivostrell/ui';
import { Apple, Bot, Smartphone } from 'lucide-react';
import { useState } from 'react';
import { useDeviceStore } from '../../store/device-store.ts';
import { useT } from '../../store/translate.ts';
import type { Translate } from '../../texts/catalog.ts';

export function DeviceList() {
  const t = useT();
  const { devices, loading, revokingDeviceId, requestRevoke } = useDeviceStore();
  const [confirmingId, setConfirmingId] = useState<string>();
  if (loading || devices.length === 0) {
    return (
      <p className="flex flex-col items-center gap-3 py-10 text-muted">
        {!loading && <Smartphone className="size-10" />}
        {t(loading ? 'mobile.loading' : 'mobile.noDevices')}
      </p>
    );
  }
  const revoke = (deviceId: string) => {
    if (deviceId === confirmingId) void requestRevoke(deviceId);
    setConfirmingId(deviceId === confirmingId ? undefined : deviceId);
  };
  return (
    <ul className="divide-y divide-line">
      {devices.map(({ deviceId, deviceName, platform, online, lastSeenAt, appVersion }) => {
        const isRevoking = deviceId === revokingDeviceId;
        const isConfirming = deviceId === confirmingId && !isRevoking;
        const label = isConfirming ? 'mobile.revokeConfirm' : 'mobile.revoke';
        return (
          <li key={deviceId} className="flex items-center gap-3 py-3">
            {platform === 'ios' ? <Apple /> : <Bot />}
            <span className="min-w-0 flex-1">
              <span className="block truncate font-semibold">{deviceName}</span>
              <span className="text-xs text-muted">
                <span className={cx(online && 'text-done-text')}>●</span>{' '}
                {online ? t('mobile.online') : describeLastSeen(lastSeenAt, t)} · v{appVersion}
              </span>
            </span>
            <Button
              tone={isConfirming ? 'danger' : undefined}
              disabled={isRevoking}
              onClick={() => revoke(deviceId)}
            >
              {t(isRevoking ? 'mobile.revoking' : label)}
            </Button>
            {isConfirming && (
              <Button onClick={() => setConfirmingId(undefined)}>{t('mobile.cancel')}</Button>
            )}
          </li>
        );
      })}
    </ul>
  );
}

function describeLastSeen(lastSeenAt: string, t: Translate): string {
  const minutes = Math.floor((Date.now() - Date.parse(lastSeenAt)) / 60_000);
  if (Number.isNaN(minutes)) return lastSeenAt;
  if (minutes < 1) return t('mobile.justNow');
  if (minutes < 60) return t('mobile.minutesAgo', { count: minutes });
  if (minutes < 24 * 60) return t('mobile.hoursAgo', { count: Math.floor(minutes / 60) });
  return new Date(lastSeenAt).toLocaleDateString();
}
