// The way of one user message: to the active run, a chat answer, the confirmation, or a new run.
import {
  foldWhitespace,
  isContinuationOnlyPrompt,
} from '../../../contracts/authoring/request-text.ts';
import type { DescribedElement } from '../../../contracts/element-block.ts';
import { takeOpenQuestion } from '../cards/ask-decision.ts';
import { userTexts } from '../items.ts';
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
import {
  addSupplement,
  requestConfirmation,
  shouldAskBeforeCreate,
} from './create-confirmation.ts';
import { localChatOnlyReply, withChoiceConstraint } from './local-route.ts';
import { handlePlanTextReply } from './plan-actions.ts';
import { answerAsChat, resolveRoute } from './routing.ts';
import { buildPromptWithSelection, selectedElementLabel, takeSelection } from './selection.ts';

interface MessageOptions {
  localPaths?: string[];
  /** Their names, for the user's bubble. */
  attachedFiles?: string[];
  selection?: DescribedElement[];
  /** It cannot be a question, so it is never answered as chat. */
  isBuildRequest?: boolean;
}

/** Shows the message at once. Messages are handled in the order in which they were sent. */
export function sendMessage(prompt: string, options: MessageOptions = {}): void {
  const { localPaths = [], attachedFiles, selection = takeSelection(), isBuildRequest } = options;
  const selectedElements = selection.map((element) => ({
    label: selectedElementLabel(element),
    selector: element.selector,
  }));
  transcript.addUserMessage(prompt, { selectedElements, attachedFiles });
  markChanged();
  inTurn(() => handleMessage({ prompt, localPaths }, selection, isBuildRequest));
}

async function handleMessage(
  message: Job,
  selection: DescribedElement[],
  isBuildRequest = false,
): Promise<void> {
  const { prompt, localPaths } = message;
  const submit = (text: string) =>
    submitJob({ prompt: buildPromptWithSelection(text, selection), localPaths });

  if (getState().runtimeMode === 'cli') return submit(prompt);
  const isRunning = getState().run !== null;
  if (!isRunning && (await handlePlanTextReply(prompt))) return;
  const mayAnswer = isRunning || !localChatOnlyReply(prompt);
  if (mayAnswer && takeOpenQuestion()) return submit(t('prompts.typedAnswer', { prompt }));
  if (isRunning) return submit(withChoiceConstraint(prompt));
  const seed = findUnfinishedCreation(prompt);
  if (seed) return submit(t('prompts.resumeCreate', { seed, prompt: foldWhitespace(prompt) }));

  const isCurrent = watchConversation();
  const route = await resolveRoute(prompt, selection, isBuildRequest);
  if (!isCurrent()) return;
  // The server sees a creation only in a message that names the product. On a new app's page it is
  // implied, and the confirmation asks anyway.
  const mayBeCreation = route.intent === 'clarify' && !editsExistingApp();
  if (route.intent === 'chat_only' || (route.intent === 'clarify' && !mayBeCreation)) {
    return void answerAsChat(prompt, selection, route);
  }
  if (getState().pendingCreate) return addSupplement(message);
  if (mayBeCreation || shouldAskBeforeCreate()) return requestConfirmation(message);
  const wantsChoice = route.intent === 'ask_choice';
  return submit(wantsChoice ? t('prompts.waitForChoice', { prompt }) : prompt);
}

/** The first request for an app that does not exist yet, if the user only says "go on". */
function findUnfinishedCreation(prompt: string): string | undefined {
  const isResumable = !editsExistingApp() && !getState().pendingCreate;
  if (!isResumable || !isContinuationOnlyPrompt(prompt)) return undefined;
  return userTexts().find((text) => !localChatOnlyReply(text) && !isContinuationOnlyPrompt(text));
}
