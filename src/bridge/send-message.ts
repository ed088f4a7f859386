// Sends the user's message to the agent.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { pastedPartsOf } from '../../contracts/pasted-parts.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { type ChatMessage, MAIN_CHAT_BUCKET, newMessageId } from '../store/chat/message.ts';
import { t } from '../store/translate.ts';
import {
  classifyAndCollectAttachments,
  composeRunMessage,
  filesSinceLastText,
  hintsOfMissed,
} from './attachments.ts';
import { actionResponseMarker } from './markers.ts';
import { takeQuestionOf } from './questions.ts';
import { dispatchRun, runs } from './run-dispatch.ts';
import type { PendingRun, RunRequest } from './run-types.ts';

let lastSend: Promise<unknown> = Promise.resolve();

/** One after the other: encoding images is slow, and a later message must not overtake an earlier one. */
function sendInTurn(send: () => Promise<void>): Promise<void> {
  const sending = lastSend.then(send);
  lastSend = sending.catch(() => {});
  return sending;
}

/** Shows the message at once and sends it with the files attached since the last one. */
export function sendMessage(
  text: string,
  agentId: string,
  appId = MAIN_CHAT_APP_ID,
  op: PendingRun['op'] = 'chat',
): Promise<void> {
  const { getMessages, addMessage } = useChatStore.getState();
  const earlier = getMessages(agentId);
  const id = newMessageId();
  runs.unsentIds.add(id);
  addMessage(agentId, { id, role: 'user', content: text });
  runs.feedback.resetRounds(appId);
  return sendInTurn(() => sendOne(earlier, { id, text }, { appId, op, agentId }));
}

/** Sends the messages of the main chat that found no model, each as a request of its own. */
export async function sendWaitingMessages(): Promise<void> {
  const { getMessages, setMessages } = useChatStore.getState();
  const messages = getMessages(MAIN_CHAT_BUCKET);
  // The user may have repeated what got no answer.
  const waiting = new Map(
    messages.flatMap(({ id, content, awaitsModel }) => (awaitsModel ? [[content, id]] : [])),
  );
  if (waiting.size === 0) return;
  setMessages(
    MAIN_CHAT_BUCKET,
    messages.map(({ awaitsModel: _awaitsModel, ...message }) => message),
  );
  const target: Target = { appId: MAIN_CHAT_APP_ID, op: 'chat', agentId: MAIN_CHAT_BUCKET };
  for (const id of waiting.values()) runs.unsentIds.add(id);
  await Promise.all(
    [...waiting].map(([text, id]) => sendInTurn(() => sendOne(messages, { id, text }, target))),
  );
}

type Target = Required<Pick<RunRequest, 'appId' | 'op' | 'agentId'>>;

async function sendOne(
  earlier: readonly ChatMessage[],
  { id, text }: { id: string; text: string },
  target: Target,
): Promise<void> {
  const { agentId } = target;
  const { getMessages, setMessages } = useChatStore.getState();
  // Read again, since the one before may have turned out to be undeliverable meanwhile.
  const at = getMessages(agentId).findIndex((message) => message.id === id);
  const before = at < 0 ? earlier : getMessages(agentId).slice(0, at);
  const isSent = await sendWithFiles(text, before, { ...target, messageId: id });
  runs.unsentIds.delete(id);
  if (isSent) return;
  setMessages(
    agentId,
    getMessages(agentId).map((message) =>
      message.id === id ? { ...message, awaitsModel: true as const } : message,
    ),
  );
}

const technicalHint =
  'The user knows about programming: name the files, commands and reasons that matter.';

/** False if there was no model to send it to. */
async function sendWithFiles(
  text: string,
  before: readonly ChatMessage[],
  target: Target & { messageId: string },
): Promise<boolean> {
  const files = filesSinceLastText(before);
  const question = takeQuestionOf(target.agentId);
  if (question && files.length === 0) {
    const { inputId, appId, agentId } = question;
    const { isRefused } = await dispatchRun({
      message: actionResponseMarker({ inputId, value: text }),
      pastedTexts: pastedPartsOf(text),
      appId,
      agentId,
      op: 'chat',
      source: 'chat',
      messageId: target.messageId,
      allowWhilePaused: true,
    });
    if (isRefused) {
      runs.pauseForUser(appId);
      useKivoAgentBridge.setState({ pendingInputRequest: question });
    }
    return !isRefused;
  }
  const collected = await classifyAndCollectAttachments(files, desktopAPI() ?? {});
  if (collected.droppedCount > 0) {
    const content = t('bridge.imagesDropped', { count: collected.droppedCount });
    useChatStore.getState().addMessage(target.agentId, { role: 'assistant', content });
  }
  const hints = await hintsOfMissed(before, desktopAPI() ?? {});
  const pastedTexts = pastedPartsOf([...hints, text].join('\n'));
  if (useKivoAgentBridge.getState().chatMode === 'advanced') hints.push(technicalHint);
  const { isRefused } = await dispatchRun({
    ...target,
    message: composeRunMessage(text, collected, hints),
    pastedTexts,
    source: 'chat',
    // The user's message is the answer that a paused run waits for.
    allowWhilePaused: true,
    ...(target.appId === MAIN_CHAT_APP_ID && { runContext: { source: 'main-chat' } }),
  });
  return !isRefused;
}
