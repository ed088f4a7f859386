// Which decision a chat pane shows in place of its input.
import { useEffect } from 'react';
import { useKivoAgentBridge } from '../../../bridge/bridge-store.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import type { ActiveGateData } from '../../../store/ui/gate-slice.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { readPayload } from '../cards.ts';
import { type ConfirmData, confirmGate, type PermissionData, permissionGate } from './gate-data.ts';

/** There is one gate for the whole window; others belong to other panes. */
export function useGateOf(agentId: string, appId?: string): ActiveGateData | null {
  useAskAgain(agentId);
  return useUIStore(({ activeGate }) => {
    const { agentId: ofChat, appId: ofApp } = activeGate?.meta ?? {};
    if (typeof ofChat === 'string') return ofChat === agentId ? activeGate : null;
    if (typeof ofApp === 'string') return appId && ofApp === appId ? activeGate : null;
    return activeGate;
  });
}

/**
 * Whether the chat still ends with this question: whatever follows it has answered it or passed it
 * by, also in an earlier session of the program.
 */
export function useIsOpen(id: string, agentId = MAIN_CHAT_BUCKET): boolean {
  return useChatStore(({ messagesByAgent }) => {
    const last = messagesByAgent[agentId]?.at(-1)?.content ?? '';
    return last.startsWith('<!--KIVOAGENT_') && last.includes(id);
  });
}

/**
 * Raises what the chat's messages ask. The pane does it and not the message's card, since the list
 * draws only what is in view and the agent waits however far up somebody reads.
 */
function useAskAgain(agentId: string): void {
  const waitingCall = useKivoAgentBridge((state) =>
    state.activeGateAgentId === agentId ? state.activeGateId : null,
  );
  useEffect(() => {
    if (!waitingCall) return;
    const messages = useChatStore.getState().getMessages(agentId);
    const data = messages
      .map(({ content }) => readPayload<ConfirmData>('CONFIRM', content))
      .findLast((confirm) => confirm?.toolUseId === waitingCall);
    if (data) ask(confirmGate(data, agentId));
  }, [waitingCall, agentId]);

  const isRunning = useKivoAgentBridge((state) => state.sending);
  const last = useChatStore(({ messagesByAgent }) => {
    const content = messagesByAgent[agentId]?.at(-1)?.content;
    return content?.startsWith('<!--KIVOAGENT_PERMISSION:') ? content : undefined;
  });
  useEffect(() => {
    const data = isRunning ? undefined : readPayload<PermissionData>('PERMISSION', last);
    if (data) ask(permissionGate({ agentId, ...data }));
  }, [last, isRunning, agentId]);
}

function ask(gate: ActiveGateData): void {
  const { respondedGates, activeGate, setActiveGate } = useUIStore.getState();
  if (!(gate.id in respondedGates) && activeGate?.id !== gate.id) setActiveGate(gate);
}
