// The way of one user message: to the active run, a chat answer, the confirmation, or a new run.
import { extractLocalPathCandidates } from '../../../contracts/authoring/local-paths.ts';
import { foldWhitespace } from '../../../contracts/authoring/request-text.ts';
import { MAX_ATTACHMENTS } from '../../../contracts/authoring/run-request.ts';
import type { DescribedElement } from '../../../contracts/element-block.ts';
import { takeOpenQuestion } from '../cards/ask-decision.ts';
import { addNotice } from '../items.ts';
import { settleMessages } from '../owed-messages.ts';
import { saveNow } from '../persistence/save.ts';
import { isWorkCutShort } from '../run/cut-short.ts';
import { inTurn, submitJob } from '../run/driver.ts';
import {
  editsExistingApp,
  getState,
  type Job,
  markChanged,
  transcript,
  watchConversation,
} from '../state.ts';
import { t } from '../texts/catalog.ts';
import type { UserMessage } from '../transcript/store/messages.ts';
import {
  addSupplement,
  holdCountdown,
  requestConfirmation,
  shouldAskBeforeCreate,
} from './create-confirmation.ts';
import {
  classifyLocalPromptRoute,
  isAcknowledgement,
  localChatOnlyReply,
  withChoiceConstraint,
} from './local-route.ts';
import { handlePlanTextReply } from './plan-actions.ts';
import { findOpenRequests } from './requests.ts';
import { answerAsChat, resolveRoute, wantsOnlyAnswer } from './routing.ts';
import { buildPromptWithSelection, selectedElementLabel, takeSelection } from './selection.ts';

interface MessageOptions extends Pick<Job, 'isBuildRequest'> {
  localPaths?: string[];
  /** Their names, for the user's bubble. */
  attachedFiles?: string[];
  selection?: DescribedElement[];
  /** The user's part of a prompt that also quotes an app. Only it may name local files. */
  ownWords?: string;
}

/** Shows the message at once. Messages are handled in the order in which they were sent. */
export function sendMessage(prompt: string, options: MessageOptions = {}): void {
  const { attachedFiles, selection = takeSelection(), isBuildRequest, ownWords = prompt } = options;
  const attachments = options.localPaths ?? [];
  const localPaths = [...attachments, ...extractLocalPathCandidates(ownWords)];
  const selectedElements = selection.map((element) => ({
    label: selectedElementLabel(element),
    selector: element.selector,
  }));
  const message = transcript.addUserMessage(prompt, {
    selectedElements,
    attachedFiles,
    localPaths,
    pendingPrompt: prompt,
  });
  if (attachments.length > MAX_ATTACHMENTS) {
    addNotice(t('chat.tooManyAttachments', { max: MAX_ATTACHMENTS }), 'warning');
  }
  markChanged();
  // At once: after a sudden end, the user must learn that nothing came of the message.
  saveNow();
  inTurn(async () => {
    try {
      await handleMessage({ prompt, localPaths, messages: [message], isBuildRequest }, selection);
    } catch (error) {
      settleMessages([message]);
      throw error;
    }
  });
}

async function handleMessage(message: Job, selection: DescribedElement[]): Promise<void> {
  const { prompt, messages } = message;
  const submit = (text: string, more: Partial<Job> = {}) =>
    submitJob({ ...message, prompt: buildPromptWithSelection(text, selection), ...more });

  if (getState().runtimeMode === 'cli') return submit(prompt);
  const isRunning = getState().run !== null;
  if (!isRunning && (await handlePlanTextReply(message, selection)))
    return settleMessages(messages);
  // "OK" is small talk, except after a question.
  const mayAnswer = isRunning || isAcknowledgement(prompt) || !localChatOnlyReply(prompt);
  const goOn = (text: string, earlier = findOpenRequests(messages?.[0])) => {
    for (const one of messages ?? []) one.isAnswer = true;
    return submit(text, { earlier });
  };
  if (mayAnswer && takeOpenQuestion()) return goOn(t('prompts.typedAnswer', { prompt }));
  if (isRunning) return submit(withChoiceConstraint(prompt));
  const isOnlyTalk = classifyLocalPromptRoute(prompt, editsExistingApp()) === 'chat_only';
  const mayGoOn = isAcknowledgement(prompt) || !isOnlyTalk;
  if (mayGoOn && isWorkCutShort() && !getState().pendingCreate) {
    const earlier = findOpenRequests(messages?.[0]);
    const text = withChoiceConstraint(prompt);
    return goOn(editsExistingApp() ? text : resumeCreation(text, earlier), earlier);
  }

  if (!localChatOnlyReply(prompt)) holdCountdown();
  const isCurrent = watchConversation();
  const route = await resolveRoute(message, selection);
  if (!isCurrent()) return;
  // The server sees a creation only in a message that names the product. On a new app's page it is
  // implied, and the confirmation asks anyway.
  if (wantsOnlyAnswer(route)) return void answerAsChat(message, selection, route);
  if (getState().pendingCreate) return addSupplement(message, route.intent === 'confirm_create');
  if (route.intent === 'clarify' || shouldAskBeforeCreate()) return requestConfirmation(message);
  const wantsChoice = route.intent === 'ask_choice';
  return submit(wantsChoice ? t('prompts.waitForChoice', { prompt }) : prompt, {
    // A new app has to become all that was asked for.
    ...(!editsExistingApp() && { earlier: findOpenRequests(messages?.[0]) }),
  });
}

/** The agent gets the request and what was added to it again, as no run may have started yet. */
function resumeCreation(prompt: string, earlier: UserMessage[]): string {
  if (earlier.length === 0) return prompt;
  const seed = earlier
    .map(({ text }) => text.trim())
    .reduce((request, text) => t('prompts.supplement', { prompt: request, text }));
  return t('prompts.resumeCreate', { seed, prompt: foldWhitespace(prompt) });
}
