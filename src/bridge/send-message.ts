// Sends the user's message to the agent.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { t } from '../store/translate.ts';
import {
  classifyAndCollectAttachments,
  composeRunMessage,
  type FileReference,
  filesSinceLastText,
} from './attachments.ts';
import { actionResponseMarker } from './markers.ts';
import { takeQuestionOf } from './questions.ts';
import { dispatchRun, runs } from './run-dispatch.ts';
import type { PendingRun, RunRequest } from './run-types.ts';

let lastSend: Promise<unknown> = Promise.resolve();

/** Shows the message at once and sends it with the files attached since the last one. */
export function sendMessage(
  text: string,
  agentId: string,
  appId = MAIN_CHAT_APP_ID,
  op: PendingRun['op'] = 'chat',
): Promise<void> {
  const files = filesSinceLastText(useChatStore.getState().getMessages(agentId));
  useChatStore.getState().addMessage(agentId, { role: 'user', content: text });
  runs.feedback.resetRounds(appId);
  // Sends are chained: encoding images is slow, and a later message must not overtake this one.
  const send = lastSend.then(() => sendWithFiles(text, files, { appId, op, agentId }));
  lastSend = send.catch(() => {});
  return send;
}

const technicalHint =
  'The user knows about programming: name the files, commands and reasons that matter.';

async function sendWithFiles(
  text: string,
  files: FileReference[],
  target: Required<Pick<RunRequest, 'appId' | 'op' | 'agentId'>>,
): Promise<void> {
  const question = takeQuestionOf(target.agentId);
  if (question && files.length === 0) {
    const { inputId, appId, agentId } = question;
    await dispatchRun({
      message: actionResponseMarker({ inputId, value: text }),
      appId,
      agentId,
      op: 'chat',
      source: 'chat',
      allowWhilePaused: true,
    });
    return;
  }
  const collected = await classifyAndCollectAttachments(files, desktopAPI() ?? {});
  if (collected.droppedCount > 0) {
    const content = t('bridge.imagesDropped', { count: collected.droppedCount });
    useChatStore.getState().addMessage(target.agentId, { role: 'assistant', content });
  }
  const hints = useKivoAgentBridge.getState().chatMode === 'advanced' ? [technicalHint] : [];
  await dispatchRun({
    ...target,
    message: composeRunMessage(text, collected, hints),
    source: 'chat',
    // The user's message is the answer that a paused run waits for.
    allowWhilePaused: true,
    ...(target.appId === MAIN_CHAT_APP_ID && { runContext: { source: 'main-chat' } }),
  });
}
