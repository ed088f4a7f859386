import { Button } from '@kivostrell/ui';
import type { ManualInstallerDownload } from '../../../contracts/ipc/desktop-update.ts';
import { formatUpdateDownloading } from '../../../contracts/update-progress.ts';
import { useT } from '../../store/translate.ts';
import { getManualInstaller, installUpdate, useUpdateStore } from '../../store/update-store.ts';

/** The progress of a desktop update, or its next step. Renders nothing without an update. */
export function UpdatePill() {
  const t = useT();
  const status = useUpdateStore((state) => state.status);
  switch (status.kind) {
    case 'manual':
      return <InstallerButton {...status.migration.download} />;
    case 'ready':
      return (
        <Button tone="primary" size="sm" onClick={installUpdate}>
          {t('updates.ready', { version: status.version })}
        </Button>
      );
    case 'downloading':
      return (
        <span className="text-xs text-muted tabular-nums">
          {formatUpdateDownloading(t('updates.downloading'), status.progress)}
        </span>
      );
    default:
      return null;
  }
}

const installerLabels = {
  idle: 'updates.downloadInstaller',
  downloading: 'updates.downloading',
  downloaded: 'updates.openInstaller',
  opened: 'updates.reopenInstaller',
  error: 'updates.retryInstaller',
} as const;

function InstallerButton({ state, progress }: ManualInstallerDownload) {
  const t = useT();
  const isBusy = state === 'downloading';
  return (
    <Button tone="primary" size="sm" isBusy={isBusy} onClick={getManualInstaller}>
      {t(installerLabels[state])}
      {isBusy && ` ${progress ?? 0}%`}
    </Button>
  );
}
