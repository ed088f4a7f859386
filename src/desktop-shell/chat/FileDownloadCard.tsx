import { Button, IconButton } from '@kivostrell/ui';
import { FileText, FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';

/** A file that the agent has written. */
export function FileDownloadCard({ filePath, fileName }: { filePath: string; fileName: string }) {
  const t = useT();
  const [hasFailed, setHasFailed] = useState(false);
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1);
  const open = async () => {
    const problem = await desktopAPI()?.openPath?.(filePath);
    setHasFailed(problem !== '');
  };
  return (
    <div className="file-card">
      <FileText className="size-6 text-accent-text" />
      <div className="min-w-0 flex-1">
        <div className="truncate font-medium">{fileName}</div>
        <div className="text-xs text-muted wrap-anywhere" role="status">
          {hasFailed
            ? t('messages.notOpened', { path: filePath })
            : extension.toUpperCase() || 'FILE'}
        </div>
      </div>
      <Button tone="primary" title={t('messages.openFile')} onClick={open}>
        {t('messages.openShort')}
      </Button>
      <IconButton
        icon={FolderOpen}
        label={t('messages.showInFolder')}
        onClick={() => desktopAPI()?.showItemInFolder?.(filePath)}
      />
    </div>
  );
}
