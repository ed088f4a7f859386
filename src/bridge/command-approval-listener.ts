// Shows the main process's requests to run a command as a gate above the input.
import { APPROVAL_TIMEOUT_MS } from '../../contracts/ipc/command-approval.ts';
import { desktopAPI } from '../desktop-api.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

export function initCommandApprovalListener(): void {
  desktopAPI()?.commandApproval?.onRequest?.(({ reqId, displayLine, title }) => {
    useUIStore.getState().setActiveGate({
      id: reqId,
      type: 'command-approval',
      title: title ?? t('bridge.commandQuestion'),
      detail: [displayLine],
      options: [
        { id: 'session', label: t('bridge.allowSession') },
        { id: 'once', label: t('bridge.allowOnce') },
        { id: 'deny', label: t('bridge.deny'), variant: 'danger' },
      ],
      defaultIndex: 0,
      meta: { reqId },
    });
    denyIfDismissed(reqId);
    // The main process denies the request after this timeout without notifying the page.
    setTimeout(() => closeUnanswered(reqId), APPROVAL_TIMEOUT_MS);
  });
}

/** A stopped run or another gate can close this one. The next request would wait for its timeout. */
function denyIfDismissed(reqId: string): void {
  const unsubscribe = useUIStore.subscribe(({ activeGate }, previous) => {
    if (activeGate?.id === reqId) return;
    unsubscribe();
    if (reqId in previous.respondedGates) return;
    desktopAPI()
      ?.commandApproval?.respond?.({ reqId, decision: 'deny' })
      // The request has timed out, and the main process has already denied it.
      .catch(() => {});
  });
}

function closeUnanswered(reqId: string): void {
  const { activeGate, clearActiveGate } = useUIStore.getState();
  if (activeGate?.id === reqId) clearActiveGate();
}
