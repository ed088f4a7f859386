// Runs the tasks that apps address to the main chat, one after the other, and answers each of them.
import {
  type A2ACompletionStatus,
  type A2AMessageEnvelope,
  completionOf,
  MAIN_PARTICIPANT,
} from '../../../contracts/a2a/records.ts';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { dispatchRun, runs } from '../../bridge/run-dispatch.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { type ChatMessage, MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { t } from '../../store/translate.ts';
import { claimA2A, completeA2A, sendA2A } from './a2a-client.ts';
import { askToRunTask } from './TaskConsent.tsx';

const MAIN_A2A_WATCHDOG_TIMEOUT_MS = 30 * 60_000;
/** How long the user is spared the tasks of an app after declining them all. */
const DECLINE_ALL_MS = 10 * 60_000;

type Outcome = [status: A2ACompletionStatus, text: string];

export class MainChatTasks {
  readonly #takenIds = new Set<string>();
  readonly #declinedUntil = new Map<string, number>();
  #queue = Promise.resolve();
  #current: { id: string; end: AbortController } | undefined;
  /** If the user has typed the last task: that task, and the last message that its app was sent. */
  #answered: { envelope: A2AMessageEnvelope; answerId: string } | undefined;

  take(envelope: A2AMessageEnvelope): void {
    const { id, from, to } = envelope;
    if (to.kind !== 'main' || from.kind !== 'app' || this.#takenIds.has(id)) return;
    this.#takenIds.add(id);
    this.#queue = this.#queue
      .then(() => this.#answer(envelope))
      .catch((error) => console.warn(`[a2a] task ${id} was not answered:`, error));
  }

  /** Call when a task has been completed, which may have happened elsewhere: its app was deleted. */
  end(messageId: string): void {
    if (this.#current?.id === messageId) this.#current.end.abort();
  }

  /** Call when a run has ended: its answer goes to the last task's app too, if it says so. */
  forwardFollowup(): void {
    const answer = mainMessages().findLast(isAnswer);
    if (!this.#answered || !answer || answer.id === this.#answered.answerId) return;
    const { id: parentMessageId, from: to } = this.#answered.envelope;
    const { content: text } = answer;
    const namesApp = [to.displayName, to.appId].some((name) => name && text.includes(name));
    if (!text.includes('回传给') || !namesApp) return;
    this.#answered.answerId = answer.id;
    const context = {
      kind: 'conversation',
      mainAgentId: MAIN_CHAT_BUCKET,
      appId: to.appId,
    } as const;
    sendA2A({ from: MAIN_PARTICIPANT, to, text, parentMessageId, context }).catch((error) =>
      console.warn('[a2a] the follow-up was not sent:', error),
    );
  }

  async #answer(envelope: A2AMessageEnvelope): Promise<void> {
    const end = new AbortController();
    this.#current = { id: envelope.id, end };
    const signal = AbortSignal.any([end.signal, AbortSignal.timeout(MAIN_A2A_WATCHDOG_TIMEOUT_MS)]);
    const outcome = await this.#run(envelope, signal).catch(
      (error): Outcome => (signal.aborted ? unfinished(envelope) : ['failed', messageOf(error)]),
    );
    if (outcome) await completeA2A(completionOf(envelope, ...outcome));
  }

  async #ask(envelope: A2AMessageEnvelope, signal: AbortSignal): Promise<boolean> {
    const { appId = '' } = envelope.from;
    if (performance.now() < (this.#declinedUntil.get(appId) ?? 0)) return false;
    const answer = await askToRunTask(envelope, signal);
    if (answer === 'decline-all')
      this.#declinedUntil.set(appId, performance.now() + DECLINE_ALL_MS);
    return answer === 'run';
  }

  async #run(envelope: A2AMessageEnvelope, signal: AbortSignal): Promise<Outcome | undefined> {
    const { id, from, text, context } = envelope;
    const prompt = t('mainChatTask.prompt', { name: from.displayName, text });
    const promptId = `task-${id}`;
    const { status } = await claimA2A(id, MAIN_PARTICIPANT);
    if (status === 'not_found' || status === 'not_claimable') return undefined;

    // After a reload the prompt may be in the chat already, and its run goes on.
    if (!mainMessages().some((message) => message.id === promptId)) {
      // Only what the user typed in an app's agent panel has a context.
      const mayRun = context !== undefined || (await this.#ask(envelope, signal));
      signal.throwIfAborted();
      if (!mayRun) return ['failed', t('mainChatTask.declined')];
      // A new run would close a question that the user has yet to answer.
      await untilBridge(
        ({ sending, pendingInputRequest }) => !sending && !pendingInputRequest,
        signal,
      );
      this.#answered = undefined;
      await startRun(promptId, prompt);
    }
    let runId: string | null = null;
    await untilBridge(({ sending }) => {
      runId = runs.current?.runId ?? runId;
      return !sending && !runs.snapshot().queue.some(({ message }) => message === prompt);
    }, signal);

    const answer = runs.isAbandoned(runId) ? undefined : findAnswerAfter(promptId);
    if (!answer) return unfinished(envelope);
    // For a task of the app's page, the user has agreed to this one answer.
    if (context) this.#answered = { envelope, answerId: answer.id };
    const hasFailed = answer.content.trim().startsWith('<!--KIVOAGENT_ERROR:');
    return [hasFailed ? 'failed' : 'completed', answer.content];
  }
}

const unfinished = ({ from }: A2AMessageEnvelope): Outcome => [
  'failed',
  t('mainChatTask.unfinished', { name: from.displayName }),
];

const mainMessages = () => useChatStore.getState().getMessages(MAIN_CHAT_BUCKET);

const isAnswer = ({ role, a2aSource, content }: ChatMessage) =>
  role === 'assistant' &&
  !a2aSource &&
  content.trim() !== '' &&
  content !== t('bridge.messageQueued');

function findAnswerAfter(promptId: string): ChatMessage | undefined {
  const messages = mainMessages();
  const index = messages.findIndex(({ id }) => id === promptId);
  return index < 0 ? undefined : messages.slice(index).findLast(isAnswer);
}

/** Unlike a typed message, a task does not take along the files that the user has attached. */
function startRun(promptId: string, prompt: string) {
  const { addMessage } = useChatStore.getState();
  addMessage(MAIN_CHAT_BUCKET, { id: promptId, role: 'user', content: prompt, isTask: true });
  return dispatchRun({
    message: prompt,
    appId: MAIN_CHAT_APP_ID,
    agentId: MAIN_CHAT_BUCKET,
    allowWhilePaused: true,
    runContext: { source: 'main-chat' },
    holdsAppText: true,
  });
}

type BridgeState = ReturnType<typeof useKivoAgentBridge.getState>;

function untilBridge(holds: (state: BridgeState) => boolean, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const check = (state: BridgeState) => holds(state) && resolve();
  signal.addEventListener('abort', () => reject(signal.reason));
  if (signal.aborted) reject(signal.reason);
  check(useKivoAgentBridge.getState());
  return promise.finally(useKivoAgentBridge.subscribe(check));
}
