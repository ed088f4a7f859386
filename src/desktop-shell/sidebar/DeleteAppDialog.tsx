import { Button, ConfirmDialog } from '@kivostrell/ui';
import { create } from 'zustand';
import { appNameOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { listRelatedAppIds } from '../../store/apps/transcript-links.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { exportFromMenu } from '../share/export-package.ts';
import { focusAppRow } from './app-actions.ts';

const useQuestion = create<{ appId?: string; focusId?: string }>(() => ({}));

/** `focusId` names the row that gets the focus once the app is gone. */
export const askToDeleteApp = (appId: string, focusId?: string) =>
  useQuestion.setState({ appId, focusId });

export function DeleteAppDialog() {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const { appId, focusId } = useQuestion();
  if (!appId) return null;
  const { getApp, deleteApp } = useAppStore.getState();
  const app = getApp(appId);
  const [name = appId, ...relatedNames] = listRelatedAppIds(appId)
    .flatMap((id) => getApp(id) ?? [])
    .map((app) => appNameOf(app, locale));
  const related = relatedNames.map((one) => t('sidebar.deleteRelated', { name: one }));
  return (
    <ConfirmDialog
      open
      title={t('sidebar.deleteQuestion', { name })}
      description={[t('sidebar.deleteDetail'), ...related].join(' ')}
      confirmLabel={t('sidebar.delete')}
      cancelLabel={t('sidebar.cancel')}
      onAnswer={(isConfirmed) => {
        useQuestion.setState({}, true);
        if (isConfirmed) void deleteApp(appId);
        focusAppRow(isConfirmed ? focusId : appId);
      }}
    >
      {app?.status === 'active' && (
        <Button onClick={() => void exportFromMenu(app)}>{t('sidebar.exportApp')}</Button>
      )}
    </ConfirmDialog>
  );
}
