import { Button } from '@kivostrell/ui';
import { useState } from 'react';
import type { OfficialDevice } from '../../official-channel/official-api.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { formatLastSeen } from './format.ts';

/** Without `onUnbind` the list is read-only. */
export function DeviceList(props: {
  devices: OfficialDevice[];
  onUnbind?(device: OfficialDevice): Promise<void>;
}) {
  const { devices, onUnbind } = props;
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const [idToConfirm, setIdToConfirm] = useState<number>();
  const [isUnbinding, setUnbinding] = useState(false);
  const confirm = async (device: OfficialDevice) => {
    setUnbinding(true);
    await onUnbind?.(device);
    setUnbinding(false);
    setIdToConfirm(undefined);
  };
  return (
    <ul className="divide-y divide-line rounded-xl border border-line empty:hidden">
      {devices.map((device) => {
        const isAsking = idToConfirm === device.id;
        return (
          <li key={device.id} className="flex flex-wrap items-center gap-2 px-3 py-2">
            <span className="min-w-0 flex-1">
              <span className="block wrap-anywhere">
                {device.name} {device.isCurrent && `(${t('official.currentDevice')})`}
              </span>
              <span className="block text-xs text-muted">
                {formatLastSeen(device.lastSeenAt, locale)}
              </span>
            </span>
            <span role="status" className="text-xs">
              {isAsking && t('official.unbindConfirm')}
            </span>
            {onUnbind && (
              <Button
                size="sm"
                tone={isAsking ? 'danger' : 'quiet'}
                className={isAsking ? '' : 'text-danger-text'}
                disabled={isUnbinding}
                onClick={() => (isAsking ? confirm(device) : setIdToConfirm(device.id))}
              >
                {t('official.unbind')}
              </Button>
            )}
            {isAsking && (
              <Button size="sm" disabled={isUnbinding} onClick={() => setIdToConfirm(undefined)}>
                {t('official.back')}
              </Button>
            )}
          </li>
        );
      })}
    </ul>
  );
}
