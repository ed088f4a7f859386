// What a person typed, on its way to the agent.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import {
  classifyAndCollectAttachments,
  composeRunMessage,
  type FileReference,
  filesSinceLastText,
} from './attachments.ts';
import { useKivoAgentBridge } from './bridge-store.ts';
import { actionResponseMarker } from './markers.ts';
import { dispatchRun, feedback, takeQuestionOf } from './run-dispatch.ts';
import type { PendingRun, RunRequest } from './run-types.ts';

let lastSend: Promise<unknown> = Promise.resolve();

/** It is always shown and never dropped. The files that were attached before it go along. */
export function sendMessage(
  text: string,
  agentId: string,
  appId = MAIN_CHAT_APP_ID,
  op: PendingRun['op'] = 'chat',
): Promise<void> {
  const files = filesSinceLastText(useChatStore.getState().getMessages(agentId));
  useChatStore.getState().addMessage(agentId, { role: 'user', content: text });
  feedback.resetRounds(appId);
  // Reading images takes its time, and a shorter message must not overtake it.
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
  const hints = useKivoAgentBridge.getState().chatMode === 'advanced' ? [technicalHint] : [];
  await dispatchRun({
    ...target,
    message: composeRunMessage(text, collected, hints),
    source: 'chat',
    // A person's word is the answer that a paused run waits for.
    allowWhilePaused: true,
    ...(target.appId === MAIN_CHAT_APP_ID && { runContext: { source: 'main-chat' } }),
  });
}
