// Confirmations and questions that a run waits on.
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

const { setState: set, getState: get } = useKivoAgentBridge;

/** There is room for one confirmation, so a new one declines the one that is still open. */
export function openConfirmation(toolCallId: string, agentId: string): void {
  const { activeGateId } = get();
  if (activeGateId && activeGateId !== toolCallId) confirmAction(activeGateId, false);
  // Some providers reuse tool call ids, and a recorded answer would keep the card from showing.
  useUIStore.getState().clearRespondedGate(toolCallId);
  set({ activeGateId: toolCallId, activeGateAgentId: agentId });
}

export function confirmAction(toolCallId: string, approved: boolean): void {
  desktopAPI()
    ?.kivoagentConfirmAction?.(toolCallId, approved)
    .catch(() => {});
  if (get().activeGateId === toolCallId) set({ activeGateId: null, activeGateAgentId: null });
}

/** Removes and returns the chat's open question, if it has one. */
export function takeQuestionOf(agentId: string) {
  const { pendingInputRequest } = get();
  if (pendingInputRequest?.agentId !== agentId) return undefined;
  set({ pendingInputRequest: null, pausedForUser: false });
  return pendingInputRequest;
}
