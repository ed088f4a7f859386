import { useKivoAgentBridge } from './bridge-store.ts';
import { useChatStore } from './chat/chat-store.ts';
import { type BucketMap, MAIN_CHAT_BUCKET } from './chat/message.ts';
import { useUIStore } from './ui/ui-store.ts';

/** The id of the message with which the agent has ended its run, if it asks. Any later message answers it. */
function findQuestion(messagesByAgent: BucketMap): string | undefined {
  const last = messagesByAgent[MAIN_CHAT_BUCKET]?.at(-1);
  const isQuestion = /^<!--KIVOAGENT_(?:INPUT_REQUEST|PLAN):/.test(last?.content ?? '');
  return isQuestion ? last?.id : undefined;
}

/** Whether the main chat's next message would take the place of an answer. */
export function isAnswerAwaited(): boolean {
  const { activeGate, respondedGates } = useUIStore.getState();
  const askedIn = findQuestion(useChatStore.getState().messagesByAgent);
  const isUnanswered = askedIn !== undefined && !(askedIn in respondedGates);
  return activeGate?.type === 'permission' || isUnanswered;
}

/** Whether somebody waits for the user's answer in a chat, be it shown or not. */
export function useHasOpenQuestion(): boolean {
  const isCallWaiting = useKivoAgentBridge(({ activeGateId }) => activeGateId !== null);
  const isDecisionOpen = useUIStore(({ activeGate }) => activeGate !== null);
  const askedIn = useChatStore(({ messagesByAgent }) => findQuestion(messagesByAgent));
  const isUnanswered = useUIStore(
    ({ respondedGates }) => askedIn !== undefined && !(askedIn in respondedGates),
  );
  return isCallWaiting || isDecisionOpen || isUnanswered;
}
