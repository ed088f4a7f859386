// Does what the user has had the agent schedule, as a message of its own in the main chat.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import type { Pushes } from '../../contracts/ipc/index.ts';
import { parseJson } from '../../contracts/markers/grammar.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET, newMessageId } from '../store/chat/message.ts';
import { isAnswerAwaited } from '../store/open-question.ts';
import { useSessionStore } from '../store/sessions/session-store.ts';
import { readPreference, writePreference } from '../store/ui/preferences.ts';
import { dispatchRun, runs } from './run-dispatch.ts';

type DueTask = Pushes['kivoagent:task-due'];

/** The due tasks that have not begun. Stored, since a question can stay open for days. */
const WAITING_KEY = 'kivostrell-waiting-tasks';
/** The user may never answer, and would miss all that they have scheduled. */
const MAX_WAIT_MS = 3_600_000;

export function initScheduledTaskListener(): void {
  desktopAPI()?.kivoagentOnTaskDue?.((due) => {
    const waiting = [...readWaiting(), { ...due, since: Date.now() }];
    writePreference(WAITING_KEY, JSON.stringify(waiting));
    setTimeout(beginSoon, MAX_WAIT_MS);
    beginSoon();
  });
  // For those that have waited since before a restart.
  setTimeout(beginSoon, MAX_WAIT_MS);
  useKivoAgentBridge.subscribe(beginSoon);
  useSessionStore.subscribe(beginSoon);
}

/** Who leaves a conversation closes its question first, and opens the next one in the same task. */
function beginSoon(): void {
  if (readPreference(WAITING_KEY)) queueMicrotask(beginWaiting);
}

const readWaiting = () =>
  (parseJson(readPreference(WAITING_KEY) ?? '') ?? []) as (DueTask & { since: number })[];

function beginWaiting(): void {
  const waiting = readWaiting();
  const [oldest] = waiting;
  if (!oldest || isUserFirst(Math.abs(Date.now() - oldest.since))) return;
  writePreference(WAITING_KEY, null);
  for (const due of waiting) begin(due);
}

/** A message would count as the answer to the chat's question, so the user's own has to go first. */
const isUserFirst = (waitedMs: number) =>
  ((runs.isPaused(MAIN_CHAT_APP_ID) || isAnswerAwaited()) && waitedMs < MAX_WAIT_MS) ||
  runs.unsentIds.size > 0 ||
  useSessionStore.getState().opening !== null;

function begin({ message, holdsOthersText }: DueTask): void {
  const messageId = newMessageId();
  const shown = { id: messageId, role: 'user', content: message, isTask: true } as const;
  useChatStore.getState().addMessage(MAIN_CHAT_BUCKET, shown);
  void dispatchRun({
    message,
    appId: MAIN_CHAT_APP_ID,
    agentId: MAIN_CHAT_BUCKET,
    source: 'chat',
    messageId,
    runContext: { source: 'main-chat' },
    holdsAppText: holdsOthersText,
    allowWhilePaused: true,
  });
}
