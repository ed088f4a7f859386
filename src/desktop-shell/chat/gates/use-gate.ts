// Which decision a chat pane shows in place of its input.
import { useEffect } from 'react';
import { useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import type { ActiveGateData } from '../../../store/ui/gate-slice.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { readPayload } from '../cards.ts';
import { type ConfirmData, confirmGate, type PermissionData, permissionGate } from './gate-data.ts';

/** The window has one active gate; returns it only if it belongs to this pane. */
export function useGateOf(agentId: string, appId?: string): ActiveGateData | null {
  useGateFromMessages(agentId);
  return useUIStore(({ activeGate }) => {
    const { agentId: ofChat, appId: ofApp } = activeGate?.meta ?? {};
    if (typeof ofChat === 'string') return ofChat === agentId ? activeGate : null;
    if (typeof ofApp === 'string') return appId && ofApp === appId ? activeGate : null;
    return activeGate;
  });
}

/**
 * Whether this question is still the last message. Any later message has answered or superseded it,
 * which also holds after a restart.
 */
export const useIsOpen = (messageId: string, agentId = MAIN_CHAT_BUCKET): boolean =>
  useChatStore(({ messagesByAgent }) => messagesByAgent[agentId]?.at(-1)?.id === messageId);

/**
 * Opens the gate that the chat's messages request. The pane does this rather than the message's
 * card, because the virtualised list may not have that card mounted.
 */
function useGateFromMessages(agentId: string): void {
  const waitingCall = useKivoAgentBridge((state) =>
    state.activeGateAgentId === agentId ? state.activeGateId : null,
  );
  useEffect(() => {
    if (!waitingCall) return;
    const messages = useChatStore.getState().getMessages(agentId);
    const data = messages
      .map(({ content }) => readPayload<ConfirmData>('CONFIRM', content))
      .findLast((confirm) => confirm?.toolUseId === waitingCall);
    if (data) openGate(confirmGate(data, agentId));
  }, [waitingCall, agentId]);

  const isRunning = useKivoAgentBridge((state) => state.sending);
  // A request loaded from history is closed: its countdown must not grant it after a reload.
  const liveId = useKivoAgentBridge((state) => state.livePermissionId);
  const last = useChatStore(({ messagesByAgent }) => {
    const content = messagesByAgent[agentId]?.at(-1)?.content;
    return content?.startsWith('<!--KIVOAGENT_PERMISSION:') ? content : undefined;
  });
  useEffect(() => {
    const data = isRunning ? undefined : readPayload<PermissionData>('PERMISSION', last);
    if (data && data.permissionId === liveId) openGate(permissionGate({ agentId, ...data }));
  }, [last, liveId, isRunning, agentId]);
}

function openGate(gate: ActiveGateData): void {
  const { respondedGates, activeGate, askInTurn } = useUIStore.getState();
  if (!(gate.id in respondedGates) && activeGate?.id !== gate.id) askInTurn(gate);
}
