// Shows the main process's requests to run a command as a gate above the input.
import { desktopAPI } from '../desktop-api.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

export function initCommandApprovalListener(): void {
  const api = desktopAPI()?.commandApproval;
  api?.onRequest?.(({ reqId, displayLine, title, isDenyFirst }) => {
    useUIStore.getState().askInTurn({
      id: reqId,
      type: 'command-approval',
      title: title ?? t('bridge.commandQuestion'),
      detail: [displayLine],
      options: [
        { id: 'session', label: t('bridge.allowSession') },
        { id: 'once', label: t('bridge.allowOnce') },
        { id: 'deny', label: t('bridge.deny'), variant: 'danger' },
      ],
      defaultIndex: isDenyFirst ? 2 : 0,
      meta: { reqId },
    });
  });
  api?.onClosed?.(({ reqId }) => useUIStore.getState().closeGates(({ id }) => id === reqId));
  useUIStore.subscribe(({ activeGate }, { activeGate: previous }) => {
    if (activeGate?.type !== 'command-approval' || activeGate.id === previous?.id) return;
    void api?.shown?.(activeGate.id);
  });
}
