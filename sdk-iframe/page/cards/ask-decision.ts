// The agent's questions. While its run is active a question counts down; after that it waits, and
// its answer starts the next run.
import { foldWhitespace } from '../../../contracts/authoring/request-text.ts';
import { cardsOf, describeQuestion, replaceItem } from '../items.ts';
import { findOpenRequests } from '../prompt/requests.ts';
import { inTurn, submitJob } from '../run/driver.ts';
import { getState, markChanged, setState } from '../state.ts';
import { t } from '../texts/catalog.ts';
import type { CardAction } from '../transcript/cards/card-actions.ts';
import type { ChoiceTag } from '../transcript/store/messages.ts';

const decisionMs = 60_000;

let tick: ReturnType<typeof setTimeout> | undefined;

const openQuestions = () =>
  cardsOf('ask').filter(({ source, payload }) => source === 'llm' && !payload.resolved);

/** A step of every refresh. */
export function reconcileAskDecision(): void {
  clearTimeout(tick);
  const { run, askDecision } = getState();
  const card = run ? openQuestions().findLast(({ runId }) => runId === run.id) : undefined;
  if (!card) {
    if (askDecision) setState({ askDecision: null });
    return;
  }
  const deadlineAt =
    askDecision?.cardId === card.id ? askDecision.deadlineAt : Date.now() + decisionMs;
  const leftMs = deadlineAt - Date.now();
  if (leftMs > 0) {
    setState({ askDecision: { cardId: card.id, deadlineAt } });
    card.payload.autoContinueIn = Math.ceil(leftMs / 1000);
    tick = setTimeout(markChanged, leftMs % 1000 || 1000);
  } else {
    const tag = { label: t('chat.noAnswer'), text: t('chat.agentDecides'), tone: 'auto' } as const;
    answer(card.id, tag, t('prompts.noAnswer'));
  }
}

export function answerByOption(option: Extract<CardAction, { type: 'ask_option' }>): void {
  const label = foldWhitespace(option.label || option.prompt || option.optionId);
  const text = label || t('chat.thisOption');
  const chosen = t('prompts.chosen', { label: text });
  // A new run is a new conversation for the agent, and only the option says what was meant.
  const prompt = option.prompt === option.label ? chosen : `${chosen}\n${option.prompt}`;
  answer(option.cardId, { label: t('transcript.chosen'), text, tone: 'choice' }, prompt);
}

/** Marks the latest run's question as answered by a typed message. False if there is none. */
export function takeOpenQuestion(): boolean {
  const { lastRunId } = getState();
  const questions = openQuestions().filter(({ runId }) => !lastRunId || runId === lastRunId);
  for (const { payload } of questions) {
    payload.resolved = true;
    delete payload.autoContinueIn;
  }
  markChanged();
  return questions.length > 0;
}

function answer(cardId: string, tag: Omit<ChoiceTag, 'type' | 'id'>, prompt: string): void {
  const card = openQuestions().find(({ id }) => id === cardId);
  if (!card) return;
  const question = describeQuestion(card.payload);
  replaceItem(cardId, { ...tag, type: 'choice_tag', id: `ask-choice-${cardId}`, question });
  setState({ askDecision: null });
  const earlier = findOpenRequests();
  inTurn(() => submitJob({ prompt, localPaths: [], earlier }));
}
