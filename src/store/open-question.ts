import { useKivoAgentBridge } from './bridge-store.ts';
import { useChatStore } from './chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from './chat/message.ts';
import { useUIStore } from './ui/ui-store.ts';

/** Whether somebody waits for the user's answer in a chat, be it shown or not. */
export function useHasOpenQuestion(): boolean {
  const isCallWaiting = useKivoAgentBridge(({ activeGateId }) => activeGateId !== null);
  const isDecisionOpen = useUIStore(({ activeGate }) => activeGate !== null);
  // The agent has ended its run with a question or a plan. Any later message answers it.
  const askedIn = useChatStore(({ messagesByAgent }) => {
    const last = messagesByAgent[MAIN_CHAT_BUCKET]?.at(-1);
    return /^<!--KIVOAGENT_(?:INPUT_REQUEST|PLAN):/.test(last?.content ?? '') && last?.id;
  });
  const isUnanswered = useUIStore(
    ({ respondedGates }) => Boolean(askedIn) && !(String(askedIn) in respondedGates),
  );
  return isCallWaiting || isDecisionOpen || isUnanswered;
}
