// The page's one refresh: brings the cards up to date, renders the transcript and saves it.
import { reconcileAskDecision } from './cards/ask-decision.ts';
import { reconcileCards } from './cards/lifecycle.ts';
import { keepQueuedMessagesLast } from './owed-messages.ts';
import { scheduleSave } from './persistence/save.ts';
import { describeWait } from './run/wait-notice.ts';
import { getState, type PageState, transcript, usePageState } from './state.ts';
import type { AssistantText } from './transcript/store/messages.ts';
import { NO_PROGRESS, TranscriptRenderer } from './transcript/view/renderer.ts';

export const renderer = new TranscriptRenderer();

/** Derived at each refresh and never stored, so it cannot outlive the work that it stands for. */
const typingIndicator: AssistantText = {
  type: 'assistant_text',
  id: 'typing',
  text: '',
  status: 'streaming',
  source: 'typing_indicator',
};
const renderedFields: (keyof PageState)[] = ['revision', 'run', 'pendingRequests', 'locale'];

let isScheduled = false;

/** Refreshes once after each burst of changes. */
export function startRendering(): void {
  usePageState.subscribe((state, previous) => {
    const hasChanged = renderedFields.some((field) => state[field] !== previous[field]);
    if (!hasChanged || isScheduled) return;
    isScheduled = true;
    setTimeout(render);
  });
  // An embedded page would show the empty state until its host has sent the transcript.
  if (!getState().isEmbedded) render();
}

function render(): void {
  keepQueuedMessagesLast();
  reconcileCards();
  reconcileAskDecision();
  // Only now, so that the changes made above do not ask for another refresh.
  isScheduled = false;
  const { run, pendingRequests } = getState();
  const { messages, devMode, devEvents } = transcript.state;
  const indicator = { ...typingIndicator, text: describeWait() };
  const items = run || pendingRequests > 0 ? [...messages, indicator] : messages;
  const { runId, phase, terminal, ledgerSnapshot } = run?.progress ?? NO_PROGRESS;
  renderer.render(items, {
    devMode,
    devEvents,
    progress: { runId, phase, terminal, ledgerSnapshot },
  });
  scheduleSave();
}
