import { Button, cx, IconButton, Spinner } from '@kivostrell/ui';
import { Plus, X } from 'lucide-react';
import { useAppStore } from '../../store/apps/app-store.ts';
import {
  isFailed,
  type PendingApp,
  type PendingAppStatus,
} from '../../store/apps/pending-slice.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import type { Translate } from '../../texts/catalog.ts';
import { normalizeColor } from '../app-icon/icon-color.ts';
import { RowBadge } from './RowBadge.tsx';

const RECENT_MS = 30_000;
const runningStatuses: PendingAppStatus[] = [
  'creating',
  'pushing',
  'sent',
  'reviewing',
  'configuring',
  'updating',
];

/** An app that is on its way. It can be opened only while it waits for the user's confirmation. */
export function PendingAppRow({ app }: { app: PendingApp }) {
  const t = useT();
  const isSelected = useUIStore((state) => state.selectedAppId === app.app_id);
  const hasFailed = isFailed(app.status);
  const isRunning = runningStatuses.includes(app.status);
  const isConfirming = app.status === 'confirming';
  const color = normalizeColor(app.color);
  const Glyph = hasFailed ? X : Plus;
  return (
    <li className="group relative">
      <Button
        tone="row"
        title={isRunning ? statusTextOf(app, t) : undefined}
        aria-description={statusTextOf(app, t)}
        aria-disabled={!isConfirming}
        aria-current={isSelected ? 'page' : undefined}
        className={cx(
          'min-h-9.5 gap-2.5 pr-8 pl-2 text-primary',
          isRunning && 'cursor-not-allowed',
          !isConfirming && !isSelected && 'bg-transparent',
          hasFailed ? 'opacity-40' : !isConfirming && !isSelected && 'opacity-70',
        )}
        onClick={() => isConfirming && useUIStore.getState().selectKivo(app.app_id)}
      >
        <span
          className="grid size-6 shrink-0 place-items-center rounded-md"
          style={{ color, background: `${color}20` }}
        >
          {isRunning ? <Spinner /> : <Glyph />}
        </span>
        <span className="truncate">{app.app_name}</span>
        {!hasFailed && Date.now() - app.created_at < RECENT_MS && (
          <RowBadge tone="accent">{t('sidebar.newBadge')}</RowBadge>
        )}
      </Button>
      <IconButton
        icon={X}
        label={t('sidebar.removePending')}
        className="absolute top-1 right-0.5 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
        onClick={() => useAppStore.getState().removePendingApp(app.app_id)}
      />
    </li>
  );
}

function statusTextOf({ kind, status, app_name, icpPhaseMessage }: PendingApp, t: Translate) {
  if (kind === 'creating' && status === 'creating') return app_name;
  if (isFailed(status)) return t('sidebar.appInstallFailed');
  if (status === 'stalled') return t('sidebar.appStalled');
  if (status === 'confirming') return t('sidebar.appConfirmingAction');
  return icpPhaseMessage || t(kind === 'updating' ? 'sidebar.appUpdating' : 'sidebar.appCreating');
}
