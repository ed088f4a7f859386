import { Button, Dialog } from '@kivostrell/ui';
import { useNotificationStore } from '../store/notification-store.ts';
import { useT } from '../store/translate.ts';

/** The drawer with the notices of apps. */
export function NotificationPanel() {
  const t = useT();
  const { notifications, panelOpen, setPanel, markAllRead, clearAll } = useNotificationStore();
  return (
    <Dialog
      open={panelOpen}
      position="right"
      size="sm"
      title={t('appPanel.notifications')}
      closeLabel={t('shell.close')}
      onClose={() => setPanel(false)}
      actions={
        notifications.length > 0 && (
          <>
            <Button onClick={clearAll}>{t('appPanel.clearAll')}</Button>
            <Button onClick={markAllRead}>{t('appPanel.markAllRead')}</Button>
          </>
        )
      }
    >
      {notifications.length === 0 && <p className="text-muted">{t('appPanel.noNotifications')}</p>}
      <ul className="divide-y divide-line wrap-anywhere">
        {notifications.map(({ id, kivoName, kivoColor, title, body, timestamp, read }) => (
          <li key={id} className="py-3">
            <p className="flex items-center gap-2 text-xs text-muted">
              <span className="size-2 rounded-full" style={{ backgroundColor: kivoColor }} />
              {kivoName} · {timestamp}
            </p>
            <p className={read ? undefined : 'font-semibold'}>{title}</p>
            {body && <p className="text-muted">{body}</p>}
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
