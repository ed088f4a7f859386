// One pane's view of the engine: a run shows as busy only in the chat that it belongs to.
import { useShallow } from 'zustand/react/shallow';
import { type ToolUseEntry, useKivoAgentBridge } from '../store/bridge-store.ts';
import { type BuildSession, useBuildProgress } from '../store/build-progress.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';

interface BridgeState {
  agentId: string;
  sending: boolean;
  typing: boolean;
  connected: boolean;
  toolUseStatus: Record<string, ToolUseEntry> | null;
  buildSession: BuildSession | null;
}

export function useBridgeFor(agentId?: string, appId?: string): BridgeState {
  const run = useKivoAgentBridge(
    useShallow((state) => {
      const isOwn = !agentId || !state.activeAgentId || state.activeAgentId === agentId;
      const sending = state.sending && isOwn;
      return {
        sending,
        typing: state.typing && isOwn,
        connected: state.engineStatus === 'running',
        toolUseStatus: sending ? state.toolUseStatus : null,
      };
    }),
  );
  const buildSession = useBuildProgress(({ sessions }) => {
    const session = sessions.kivoagent;
    return session && isShownIn(session, agentId, appId) ? session : null;
  });
  return { agentId: agentId ?? MAIN_CHAT_BUCKET, ...run, buildSession };
}

/** An app's build never streams into the main chat. */
function isShownIn(session: BuildSession, agentId?: string, appId?: string): boolean {
  if (session.agentId) return session.agentId === agentId;
  return Boolean(appId) && (!session.appId || session.appId === appId);
}
