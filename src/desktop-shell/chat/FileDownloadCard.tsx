import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import { Icon } from '../Icon.tsx';

/** A file that the agent has written. */
export function FileDownloadCard({ filePath, fileName }: { filePath: string; fileName: string }) {
  const t = useT();
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1);
  return (
    <div className="file-card">
      <Icon name="document" className="size-6 text-accent-text" />
      <div className="min-w-0 flex-1">
        <div className="truncate font-medium">{fileName}</div>
        <div className="text-xs text-muted">{extension.toUpperCase() || 'FILE'}</div>
      </div>
      <button
        type="button"
        className="main-button"
        title={t('messages.openFile')}
        onClick={() => desktopAPI()?.openPath?.(filePath)}
      >
        {t('messages.openShort')}
      </button>
      <button
        type="button"
        className="quiet-button"
        title={t('messages.showInFolder')}
        aria-label={t('messages.showInFolder')}
        onClick={() => desktopAPI()?.showItemInFolder?.(filePath)}
      >
        📂
      </button>
    </div>
  );
}
