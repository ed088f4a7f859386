import { Button } from '@kivostrell/ui';
import { useT } from '../../store/translate.ts';
import { ProgressBar } from '../ProgressBar.tsx';
import { UnaskedDialog } from '../UnaskedDialog.tsx';
import {
  approveDownload,
  formatSize,
  nameOf,
  skipDownload,
  useCustomLibDownloads,
} from './library-download.ts';

export function CustomLibDownloadDialog() {
  const t = useT();
  const request = useCustomLibDownloads(({ queue }) => queue[0]);
  if (!request) return null;
  const { appName, libs, progress, failedCount = 0 } = request;
  const totalKb = libs.reduce((sum, { sizeKb = 0 }) => sum + sizeKb, 0);
  const hosts = new Set(libs.map(({ cdn }) => URL.parse(cdn)?.hostname));
  return (
    <UnaskedDialog
      open
      size="sm"
      title={t('customLibraries.title')}
      description={t('customLibraries.description', { appName })}
      onClose={skipDownload}
      actions={
        <>
          <Button disabled={Boolean(progress)} onClick={skipDownload}>
            {t('customLibraries.skip')}
          </Button>
          <Button tone="primary" isBusy={Boolean(progress)} onClick={approveDownload}>
            {t(progress ? 'customLibraries.downloading' : 'customLibraries.download')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-2 text-xs">
        <ul className="max-h-37.5 overflow-y-auto rounded-lg border border-line px-3 py-1.5">
          {libs.map((library) => (
            <li key={nameOf(library)} className="flex justify-between gap-3 py-1">
              <code className="wrap-anywhere">{nameOf(library)}</code>
              {library.sizeKb && <span className="text-muted">{formatSize(library.sizeKb)}</span>}
            </li>
          ))}
        </ul>
        <p className="text-muted">
          {t('customLibraries.source', { host: [...hosts].join(', ') })}
          {totalKb > 0 && ` · ${t('customLibraries.total', { size: formatSize(totalKb, ' ') })}`}
        </p>
        {progress && (
          <>
            <p role="status">{t('customLibraries.progress', progress)}</p>
            <ProgressBar
              label={t('customLibraries.download')}
              percent={(100 * progress.current) / progress.total}
            />
          </>
        )}
        {failedCount > 0 && (
          <p role="alert" className="text-danger-text">
            {t('customLibraries.failed', { count: failedCount })}
          </p>
        )}
      </div>
    </UnaskedDialog>
  );
}
