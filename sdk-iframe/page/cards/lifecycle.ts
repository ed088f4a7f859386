// Which of a run's cards stand in full: the newest one does, and earlier ones fold into bubbles.
import type { ProgressPhase } from '../../../contracts/authoring/progress.ts';
import { isText, listOf, ownValue, textOf } from '../../../contracts/records.ts';
import { cardsOf, currentTurn, replaceItem } from '../items.ts';
import { getState, markChanged, type Run, transcript } from '../state.ts';
import { t } from '../texts/catalog.ts';
import type { Card, Fields, TranscriptMessage } from '../transcript/store/messages.ts';

const foldAfterMs = 10_000;
const tickSlackMs = 50;

/** The cards that fold, and what is left of them. */
const foldedTexts: Record<string, (payload: Fields) => string> = {
  kickoff: ({ understanding }) => textOf(understanding) || t('chat.foldedKickoff'),
  working({ title, summary }) {
    const label = textOf(title) || t('chat.foldedWorking');
    return isText(summary) ? t('transcript.labelled', { label, text: summary }) : label;
  },
  headsup: ({ upcomingQuestion: question }) =>
    isText(question) ? t('chat.foldedQuestion', { question }) : t('chat.foldedHeadsUp'),
  fallback: ({ message }) =>
    textOf(message)
      .replace(/<[^<>]*>/g, '')
      .trim() || t('chat.foldedFallback'),
  resume: ({ needsAction: action }) =>
    isText(action) ? t('cards.resumeNeedsAction', { action }) : t('chat.foldedResume'),
  pending: ({ items }) => {
    const count = listOf(items).length;
    return count > 0 ? t('chat.foldedPending', { count }) : t('chat.foldedPendingEmpty');
  },
  done: ({ appName }) =>
    t('chat.foldedDone', { name: textOf(appName) || getState().config.appName || t('chat.app') }),
};

const phaseTexts = {
  design: ['chat.designTitle', 'cards.writingSummary'],
  build: ['cards.writing', 'chat.buildSummary'],
  autotest: ['chat.autotestTitle', 'cards.checkingSummary'],
  install: ['chat.installTitle', 'chat.installSummary'],
  done: ['chat.openingTitle', 'chat.openingSummary'],
  requirement: ['chat.requirementTitle', 'chat.requirementSummary'],
  error: ['chat.requirementTitle', 'chat.requirementSummary'],
} as const satisfies Record<ProgressPhase, unknown>;

let tick: ReturnType<typeof setTimeout> | undefined;

const isLifecycleCard = (item: TranscriptMessage): item is Card =>
  item.type === 'card' && (item.cardType === 'ask' || Object.hasOwn(foldedTexts, item.cardType));

/** A step of every refresh. */
export function reconcileCards(): void {
  clearTimeout(tick);
  const { run: activeRun, closingRun } = getState();
  if (activeRun) holdDoneCards(activeRun);
  updateWorkingCard(activeRun, closingRun);

  const now = Date.now();
  const earlier = currentTurn().filter(isLifecycleCard);
  const newest = earlier.pop();
  // A card's time to fold counts from the last refresh at which it was the newest.
  if (newest) newest.visibleAfter = now;
  let nextFoldAt = Number.POSITIVE_INFINITY;
  for (const card of earlier) {
    card.visibleAfter ??= now;
    const foldAt = card.visibleAfter + foldAfterMs;
    if (foldAt <= now) foldCard(card);
    else nextFoldAt = Math.min(nextFoldAt, foldAt);
  }
  if (Number.isFinite(nextFoldAt)) tick = setTimeout(markChanged, nextFoldAt - now + tickSlackMs);
}

/** The model may announce the end before the app is on screen. */
export function holdDoneCards(run: Run): void {
  for (const card of cardsOf('done')) {
    if (card.runId !== run.id) continue;
    run.heldDoneCard = { ...run.heldDoneCard, ...card.payload };
    replaceItem(card.id);
  }
}

/** Makes room for a new run, or for a run's done card. */
export function foldEarlierCards(): void {
  for (const card of [...cardsOf('working'), ...cardsOf('done')]) foldCard(card);
}

function foldCard({ id, cardType, payload }: Card): void {
  const text = ownValue(foldedTexts, cardType)?.(payload);
  if (!text) return;
  const source = 'card_compact';
  replaceItem(id, { type: 'assistant_text', id: `compact-${id}`, text, status: 'done', source });
}

/** Only a run that reports its phases has one. It stays while the run waits for the host. */
function updateWorkingCard(run: Run | null, closingRun: Run | null): void {
  const cards = cardsOf('working').filter(({ source }) => source === 'host_progress');
  const keptRunId = (run ?? closingRun)?.id;
  for (const card of cards) if (card.runId !== keptRunId) replaceItem(card.id);
  const hasProgressStarted = run && run.progress.seq >= 0;
  if (!run || run.isOrchestrator || !hasProgressStarted) return;
  // Adding it again keeps its id and moves it below the latest reply.
  transcript.addCard('working', describeProgress(run), {
    source: 'host_progress',
    cardKey: 'host-working',
  });
}

function describeProgress({ progress: { phase } }: Run): Fields {
  const [titleKey, summaryKey] = phaseTexts[phase];
  return { title: t(titleKey), summary: t(summaryKey), status: 'working', mode: 'Auto' };
}
