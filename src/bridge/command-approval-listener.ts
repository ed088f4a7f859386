// The main process asks whether a program may run; the card above the input asks the person.
import { APPROVAL_TIMEOUT_MS } from '../../contracts/ipc/command-approval.ts';
import { desktopAPI } from '../desktop-api.ts';
import { getT, useUIStore } from '../store/ui/ui-store.ts';

let isListening = false;

export function initCommandApprovalListener(): void {
  if (isListening) return;
  isListening = true;
  desktopAPI()?.commandApproval?.onRequest?.(({ reqId, displayLine }) => {
    const { commandQuestion, allowSession, allowOnce, deny } = getT();
    useUIStore.getState().setActiveGate({
      id: reqId,
      type: 'command-approval',
      title: commandQuestion,
      detail: [displayLine],
      options: [
        { id: 'session', label: allowSession },
        { id: 'once', label: allowOnce },
        { id: 'deny', label: deny, variant: 'danger' },
      ],
      defaultIndex: 0,
      meta: { reqId },
    });
    // By then the main process has denied it without a word.
    setTimeout(() => closeUnanswered(reqId), APPROVAL_TIMEOUT_MS);
  });
}

function closeUnanswered(reqId: string): void {
  const { activeGate, clearActiveGate } = useUIStore.getState();
  if (activeGate?.id === reqId) clearActiveGate();
}
