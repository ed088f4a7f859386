import { Button } from '@kivostrell/ui';
import { Download } from 'lucide-react';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { useUpdateStore } from '../../store/update-store.ts';

/** Announces a desktop update in the sidebar. A click opens the settings, where it is installed. */
export function UpdateBadge() {
  const t = useT();
  const status = useUpdateStore((state) => state.status);
  if (status.kind === 'none' || status.kind === 'failed') return null;
  const percent = status.kind === 'downloading' ? status.progress.percent : undefined;
  const progress = percent === null ? t('updates.downloading') : `${percent}%`;
  return (
    <Button
      tone={percent === undefined ? 'primary' : 'secondary'}
      size="sm"
      icon={Download}
      className="shrink-0 tabular-nums"
      title={percent === undefined ? undefined : t('updates.downloading')}
      onClick={useUIStore.getState().openSettings}
    >
      {percent === undefined ? t('updates.badge') : progress}
    </Button>
  );
}
