// Connects the page to the engine. Its subscriptions last as long as the page.
import { desktopAPI } from '../desktop-api.ts';
import { listPromptAttachments } from '../store/authoring/create-session.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { initAppHealthListener } from './app-health-listener.ts';
import { filesSinceLastText } from './attachments.ts';
import { initCommandApprovalListener } from './command-approval-listener.ts';
import { initDebugTriggerListener } from './debug-trigger-listener.ts';
import { initListener } from './event-listener.ts';
import { readPersistedRuns, writePersistedRuns } from './persisted-runs.ts';
import { declineDisplacedConfirmations } from './questions.ts';
import { runs, sendKivoAgentFeedback } from './run-dispatch.ts';
import type { PendingRun } from './run-types.ts';

export function startBridge(): void {
  initListener();
  initCommandApprovalListener();
  initAppHealthListener(sendKivoAgentFeedback);
  initDebugTriggerListener(sendKivoAgentFeedback);
  declineDisplacedConfirmations();
}

/** Loads the stored chats and continues the runs that were saved with them. */
export function restoreChats(): void {
  // Read first: hydrating may save, which overwrites the persisted runs.
  const persisted = readPersistedRuns();
  useChatStore.getState().hydrateFromStorage(() => writePersistedRuns(runs.snapshot()));
  addEventListener('pagehide', () => useChatStore.getState().save());
  if (persisted) void runs.restore(persisted);
  removeOldUploads(persisted?.queue);
}

/** Here rather than in the main process: only the chats know which files still have to be sent. */
function removeOldUploads(queue: readonly PendingRun[] = []): void {
  const { messagesByAgent } = useChatStore.getState();
  const inChats = Object.values(messagesByAgent).flatMap(filesSinceLastText);
  const texts = queue.flatMap(({ message }) =>
    typeof message === 'string'
      ? message
      : message.flatMap((block) => (block.type === 'text' ? block.text : [])),
  );
  const paths = [...inChats, ...listPromptAttachments()].map(({ path }) => path);
  const waiting = [...paths, ...texts].join('\n');
  desktopAPI()?.kivoagentRemoveOldUploads?.(waiting).catch(console.warn);
}
