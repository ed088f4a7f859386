import { useKivoAgentBridge } from './bridge-store.ts';
import { useUIStore } from './ui/ui-store.ts';

/** Whether somebody waits for the user's answer in a chat, be it shown or not. */
export function useHasOpenQuestion(): boolean {
  const isCallWaiting = useKivoAgentBridge(({ activeGateId }) => activeGateId !== null);
  const isDecisionOpen = useUIStore(({ activeGate }) => activeGate !== null);
  return isCallWaiting || isDecisionOpen;
}
