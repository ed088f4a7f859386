// Before a new app's first run, the request is restated on a card that counts down to the start.
import {
  foldWhitespace,
  stripUserChoiceWaitWrapper,
} from '../../../contracts/authoring/request-text.ts';
import { hasComposerInput } from '../composer/input.ts';
import { addChatReply, addNotice, cardsOf, replaceItem } from '../items.ts';
import { owedMessages, settleMessages } from '../owed-messages.ts';
import { inTurn, submitJob } from '../run/driver.ts';
import { callRouting } from '../server-api.ts';
import {
  editsExistingApp,
  getState,
  type Job,
  markChanged,
  setState,
  transcript,
  whileWaiting,
} from '../state.ts';
import { t } from '../texts/catalog.ts';
import type { Fields } from '../transcript/store/messages.ts';
import { withChoiceConstraint } from './local-route.ts';

export const CONFIRM_CREATE = '__QV_CONFIRM_CREATE__';
export const WAIT_CREATE = '__QV_WAIT_CREATE__';

const cardKey = 'create-confirm';
const understandingSource = 'requirement_understanding';
const countdownMs = 60_000;
const tickMs = 1000;

let ticker: ReturnType<typeof setInterval> | undefined;
/** The user has said something else since the request. The card may appear only later. */
let isHeld = false;

const findCard = () => cardsOf('ask').find((card) => card.cardKey === cardKey);

/** True until the conversation shows any trace of a run. */
export function shouldAskBeforeCreate(): boolean {
  if (editsExistingApp() || getState().lastRunId) return false;
  return !transcript
    .getMessages()
    .some(
      (item) =>
        item.type === 'tool_use' ||
        (item.type === 'assistant_text' && item.source === understandingSource),
    );
}

/** Replaces any earlier confirmation. The countdown starts once the understanding is there. */
export function requestConfirmation(request: Job): void {
  stopCountdown();
  isHeld = false;
  setState({ pendingCreate: request });
  void whileWaiting(fetchUnderstanding(request.prompt)).then((understanding) => {
    if (getState().pendingCreate !== request) return;
    setState({ pendingCreate: { ...request, understanding } });
    startCountdown(understanding);
  });
}

export function addSupplement(
  { prompt: text, localPaths, messages = [] }: Job,
  isConfirmation: boolean,
): void {
  const pending = getState().pendingCreate;
  if (!pending) return;
  const request = {
    prompt: t('prompts.supplement', { prompt: pending.prompt, text }),
    localPaths: [...pending.localPaths, ...localPaths],
    messages: [...(pending.messages ?? []), ...messages],
  };
  if (isConfirmation) {
    // A "yes" stays in the request, too: the model may have overlooked a wish in it.
    setState({ pendingCreate: { ...pending, ...request } });
    startConfirmedCreate();
  } else {
    requestConfirmation(request);
  }
}

/** The creation stays pending, without a deadline. */
export function waitForSupplement(): void {
  stopCountdown();
  addChatReply(t('chat.confirmWaiting'), 'create-wait-ack');
}

/** Whoever says something else may not want the app after all: it starts only if they agree. */
export function holdCountdown(): void {
  isHeld = true;
  clearInterval(ticker);
  const card = findCard();
  if (!card) return;
  card.payload = buildCard(getState().pendingCreate?.understanding ?? '');
  markChanged();
}

/** The run gets the user's own words; the understanding is only shown. */
export function startConfirmedCreate(): void {
  stopCountdown();
  // In turn, so that a supplement that is still being routed gets into the request.
  inTurn(async () => {
    const pending = getState().pendingCreate;
    if (!pending) return;
    cancelConfirmation();
    const { understanding, ...job } = pending;
    if (understanding)
      transcript.addAssistantMessage(understanding, { source: understandingSource });
    await submitJob({ ...job, prompt: withChoiceConstraint(job.prompt) });
  });
}

export function cancelConfirmation(): void {
  stopCountdown();
  setState({ pendingCreate: null });
}

/** A restored card has lost its request, so its buttons would do nothing. */
export function dropStaleConfirmation(): void {
  if (getState().pendingCreate || !findCard()) return;
  stopCountdown();
  settleMessages(owedMessages());
  addNotice(t('chat.confirmInterrupted'));
}

function startCountdown(understanding: string): void {
  let deadlineAt = Date.now() + countdownMs;
  const payload = () => buildCard(understanding, Math.ceil((deadlineAt - Date.now()) / 1000));
  const shown = isHeld ? buildCard(understanding) : payload();
  transcript.addCard('ask', shown, { source: 'client_decision', cardKey });
  markChanged();
  if (isHeld) return;
  ticker = setInterval(() => {
    // The card asks for corrections in that box, so it waits for what the user is writing.
    if (hasComposerInput(getState())) deadlineAt += tickMs;
    if (Date.now() >= deadlineAt) startConfirmedCreate();
    const card = findCard();
    if (card) card.payload = payload();
    markChanged();
  }, tickMs);
}

function stopCountdown(): void {
  clearInterval(ticker);
  const card = findCard();
  if (card) replaceItem(card.id);
}

/** Without `seconds`, it waits for an answer. */
function buildCard(understanding: string, seconds?: number): Fields {
  const look = { center: true, showCheck: false };
  const isCounting = seconds !== undefined;
  const create = {
    label: t('chat.confirmCreate'),
    ...(isCounting && { countdown: t('chat.confirmSeconds', { seconds }) }),
  };
  return {
    id: cardKey,
    variant: cardKey,
    hideHeader: true,
    hideStatus: true,
    title: t('chat.confirmTitle'),
    rationale: isCounting ? `${understanding}\n${t('chat.confirmHint')}` : understanding,
    options: [
      { ...look, id: 'wait', label: t('chat.confirmWait'), prompt: WAIT_CREATE },
      { ...look, ...create, id: 'confirm', prompt: CONFIRM_CREATE, primary: true },
    ],
  };
}

/** Never rejects: a failed understanding must not block the creation. */
async function fetchUnderstanding(prompt: string): Promise<string> {
  try {
    const { understanding } = await callRouting('/api/understand', { prompt });
    if (understanding.trim()) return understanding.trim();
  } catch (error) {
    console.warn('[sdk-iframe:understand] fallback', error);
  }
  const words = stripUserChoiceWaitWrapper(prompt).replaceAll('\n补充：', '；补充：');
  const text = foldWhitespace(words.replace(/^补充：/, ''));
  const summary = text ? t('chat.summary', { text }) : t('chat.summaryEmpty');
  return t('chat.understandingMissing', { summary });
}
