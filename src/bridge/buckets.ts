// Which conversation a message belongs to.
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

// The UI store's `editingAppId` is briefly empty while an edit chat's panel remounts.
let activeEditAppId: string | null = null;

export const setActiveEditAppId = (appId: string) => {
  activeEditAppId = appId;
};
export const clearActiveEditAppId = () => {
  activeEditAppId = null;
};
export const getActiveEditAppId = () => activeEditAppId ?? useUIStore.getState().editingAppId;

const getCurrentProviderAgentId = () => useUIStore.getState().selectedAgentId ?? MAIN_CHAT_BUCKET;

export function resolveMessageBucket({
  appId,
  provider,
}: {
  appId?: string;
  provider?: string;
} = {}): string {
  const agentId = provider || getCurrentProviderAgentId();
  const app = appId || getActiveEditAppId();
  return app ? `edit:${app}:${agentId}` : agentId;
}
