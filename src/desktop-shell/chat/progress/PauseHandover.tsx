import { useEffect } from 'react';
import { type BuildSession, pauseGateId } from '../../../store/build-progress.ts';
import { editChatAgentId } from '../../../store/chat/message.ts';
import { t, useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';

/** Raises the question of a paused build in the decision card, and repeats its outcome. */
export function PauseHandover({ session }: { session: BuildSession }) {
  const translate = useT();
  const { appId, agentId = editChatAgentId(appId), op } = session;
  const id = pauseGateId(appId);
  const outcome = useUIStore(({ respondedGates }) => respondedGates[id]);
  const isOpen = outcome === undefined;
  useEffect(() => {
    if (!isOpen) return;
    useUIStore.getState().askInTurn({
      id,
      type: 'pause',
      title: t('build.pauseQuestion'),
      options: [
        { id: 'confirm', label: t('build.pauseConfirm') },
        {
          id: 'modify',
          label: t('build.pauseModify'),
          hasInput: true,
          inputPlaceholder: t('build.pausePlaceholder'),
        },
        { id: 'cancel', label: t('build.pauseCancel'), variant: 'danger' },
      ],
      meta: { appId, agentId, op },
    });
  }, [isOpen, id, appId, agentId, op]);
  return (
    <p className="text-center text-xs text-muted">{outcome ?? translate('build.selectBelow')}</p>
  );
}
