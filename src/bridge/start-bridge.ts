// Connects the page to the engine. Its subscriptions last as long as the page.
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { initAppHealthListener } from './app-health-listener.ts';
import { initCommandApprovalListener } from './command-approval-listener.ts';
import { initDebugTriggerListener } from './debug-trigger-listener.ts';
import { initListener } from './event-listener.ts';
import { readPersistedRuns, writePersistedRuns } from './persisted-runs.ts';
import { runs, sendKivoAgentFeedback } from './run-dispatch.ts';
import { initScheduledTaskListener } from './scheduled-tasks.ts';
import { sendWaitingMessages } from './send-message.ts';

export function startBridge(): void {
  initListener();
  initCommandApprovalListener();
  initScheduledTaskListener();
  initAppHealthListener(sendKivoAgentFeedback);
  initDebugTriggerListener(sendKivoAgentFeedback);
}

/**
 * Loads the stored chats and continues the runs that were saved with them. What waits for a model goes
 * on once there is one.
 */
export function restoreChats(): void {
  // Read first: hydrating may save, which overwrites the persisted runs.
  const persisted = readPersistedRuns();
  useChatStore.getState().hydrateFromStorage(() => writePersistedRuns(runs.snapshot()));
  addEventListener('pagehide', () => useChatStore.getState().save());
  if (persisted) void runs.restore(persisted);
  useKivoAgentBridge.subscribe(({ configured }, before) => {
    if (configured && !before.configured) void sendWaitingMessages();
  });
}
