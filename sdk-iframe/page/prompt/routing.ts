// Decides between a chat answer and a run, and gives the chat answer.
import { foldWhitespace } from '../../../contracts/authoring/request-text.ts';
import { CHAT_ANSWER_APOLOGY } from '../../../contracts/authoring/run-request.ts';
import type { DescribedElement } from '../../../contracts/element-block.ts';
import { explainModelFailure, findModelFailure } from '../../../contracts/engine/model-failure.ts';
import { isOneOf } from '../../../contracts/records.ts';
import { postToHost } from '../host/channel.ts';
import { addChatReply, addNotice, getRecentConversationContext, upsertNotice } from '../items.ts';
import { settleMessages } from '../owed-messages.ts';
import { markRefusedMessage } from '../refused-messages.ts';
import { cutShortNoticeId } from '../run/cut-short.ts';
import { callRouting } from '../server-api.ts';
import { editsExistingApp, getState, type Job, watchConversation, whileWaiting } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { messageId } from '../transcript/store/messages.ts';
import {
  classifyLocalPromptRoute,
  INTENTS,
  type Intent,
  isAcknowledgement,
  localChatOnlyReply,
} from './local-route.ts';

interface Route {
  intent: Intent;
  /** Shown if the chat answer fails. */
  reply?: string;
}

const describe = (prompt: string, selection: DescribedElement[]) => ({
  prompt,
  existingApp: editsExistingApp(),
  hasSelectedElements: selection.length > 0,
});

/** A new app's page takes an unclear message for the wish for an app, and asks. */
export const wantsOnlyAnswer = ({ intent }: Route): boolean =>
  intent === 'chat_only' || (intent === 'clarify' && editsExistingApp());

/** Whether the answer before this message asks something in plain words, as in “Shall I add a total?” */
function hasJustAsked(): boolean {
  const turns = getRecentConversationContext().slice(0, -1);
  const answer = turns.slice(turns.findLastIndex(({ role }) => role === 'user') + 1);
  return answer.some(({ text }) => /[?？]/.test(text));
}

/** A failed request is answered as chat: it must never start a run. */
export async function resolveRoute(
  { prompt, localPaths, isBuildRequest }: Job,
  selection: DescribedElement[],
): Promise<Route> {
  const awaitsConfirmation = getState().pendingCreate !== null;
  const guess = classifyLocalPromptRoute(prompt, editsExistingApp());
  // After a question, "OK" is no small talk, and after the confirmation's "make it" no further wish.
  const canAgree = isAcknowledgement(prompt)
    ? awaitsConfirmation || hasJustAsked()
    : awaitsConfirmation && (guess === 'create_app' || guess === 'edit_app');
  const local = canAgree ? undefined : guess;
  const build: Route = { intent: editsExistingApp() ? 'edit_app' : 'create_app' };
  if (isBuildRequest && local !== 'ask_choice' && !localChatOnlyReply(prompt)) return build;
  if (local) return { intent: local };
  // A chat answer sees no files. The agent also answers a mere question, and then changes nothing.
  if (localPaths.length > 0) return build;
  try {
    const request = { ...describe(prompt, selection), awaitsConfirmation };
    const { intent, reply } = await callRouting('/api/route-intent', request);
    return { intent: isOneOf(INTENTS, intent) ? intent : 'clarify', reply: reply?.trim() };
  } catch (error) {
    console.warn('[sdk-iframe] route intent fallback', error);
    return { intent: 'chat_only' };
  }
}

export async function answerAsChat(
  { prompt, messages }: Job,
  selection: DescribedElement[],
  route: Route,
): Promise<void> {
  const isCurrent = watchConversation();
  const canned = localChatOnlyReply(prompt);
  const { answer, error, code } = canned
    ? { answer: canned }
    : await fetchAnswer(prompt, selection);
  if (isCurrent()) {
    const { locale } = getState();
    settleMessages(messages);
    if (error) {
      const cause = explainModelFailure(error, code, locale);
      const notice = [cause, t('chat.reason', { reason: error })].filter(Boolean).join(' ');
      // It may have been a request, which only the model could tell: the next message goes on with it.
      if (editsExistingApp()) upsertNotice(cutShortNoticeId(messageId('chat')), notice, 'error');
      else addNotice(notice, 'error');
      if (findModelFailure(error, code) === 'refusedContent') markRefusedMessage();
    } else {
      addChatReply(answer || route.reply || CHAT_ANSWER_APOLOGY[locale]);
    }
  }
  postToHost({ type: 'chat_done' });
}

/**
 * Answers a message that had to wait for a run's end, if it needs none of its own: it may only ask
 * something, or want the app left as it is.
 */
export async function answerWaitingMessage(job: Job): Promise<boolean> {
  const [message] = job.messages ?? [];
  // An answer to the agent is for the agent, and selected elements are to be changed.
  const isForAgent = !message || message.isAnswer || message.selectedElements?.length;
  if (isForAgent || !editsExistingApp()) return false;
  const isCurrent = watchConversation();
  const own = { ...job, prompt: message.text };
  const route = await resolveRoute(own, []);
  if (isCurrent() && !wantsOnlyAnswer(route)) return false;
  if (isCurrent()) await answerAsChat(own, [], route);
  return true;
}

async function fetchAnswer(
  prompt: string,
  selection: DescribedElement[],
): Promise<{ answer: string; error?: string; code?: string }> {
  const request = {
    ...describe(prompt, selection),
    appId: getState().config.appId,
    selectedElements: selection.map(({ tag, selector, text }) => ({
      tag,
      selector,
      text: text.slice(0, 240),
    })),
  };
  try {
    const { answer, error, code } = await whileWaiting(callRouting('/api/chat-answer', request));
    return { answer: foldWhitespace(answer), error, code };
  } catch (error) {
    console.warn('[sdk-iframe] chat answer fallback', error);
    return { answer: '' };
  }
}
