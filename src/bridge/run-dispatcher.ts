// Turns messages into engine runs, one at a time: decides which is next, and follows it to its end.
import type { Interruption } from '@kivostrell/kivoagent/events';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { ensureEngine, isEngineReady, startEngine } from '../model-config/engine-start.ts';
import { noRun, pickConversationState, useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { readLastAnswer } from '../store/sessions/session-store.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { abandonRepair, cancelRepairs, findOrderingChat, isDeliveryRepair } from './app-ready.ts';
import { failBuild } from './build-end.ts';
import { BuildTracking, dropBuildSession, openBuildSession } from './delivery/build-tracking.ts';
import { requestAbort, requestRun } from './engine-runs.ts';
import { errorMarker, startFailureMarker } from './error-payload.ts';
import { FeedbackQueue } from './feedback-queue.ts';
import { MarkerReader } from './marker-reader.ts';
import { type PersistedRuns, withoutMessage } from './persisted-runs.ts';
import { takeQuestionOf } from './questions.ts';
import { renderFinalText } from './render-event.ts';
import { offerResume } from './resume-offer.ts';
import { statusInSilence } from './run-status.ts';
import { CHAT_RUN_STALL_MS, RunTimers } from './run-timers.ts';
import {
  type ChatPlace,
  type CurrentRun,
  isBuildRun,
  isFromUser,
  type PendingRun,
  type RunRequest,
  toPendingRun,
} from './run-types.ts';
import { WaitingRuns } from './waiting-runs.ts';

const { setState: set, getState: get } = useKivoAgentBridge;
const chat = () => useChatStore.getState();

export class RunDispatcher {
  readonly feedback = new FeedbackQueue((request) => this.dispatchRepair(request), {
    onQueued: () => {
      if (!get().sending) this.feedback.drain();
    },
    onDrainFailed: () => this.startNext(),
  });
  readonly waiting = new WaitingRuns();
  private run: CurrentRun | null = null;
  private pausedAppId = '';
  /** The user's messages that wait for their images or for the engine, before they become runs. */
  readonly unsentIds = new Set<string>();
  /** Runs that were stopped here. Their late events must not reach the chat. */
  private readonly abandonedRunIds = new Set<string>();

  get current(): CurrentRun | null {
    return this.run;
  }

  isAbandoned(runId: string | null): boolean {
    return runId !== null && this.abandonedRunIds.has(runId);
  }

  /** `isRefused`: there is no engine to run it. */
  async dispatch(request: RunRequest): Promise<{ queued: boolean; isRefused?: true }> {
    const { appId, agentId } = request;
    if (!desktopAPI()?.kivoagentRun) {
      addNotice(agentId, t('bridge.engineMissing'));
      return { queued: false, isRefused: true };
    }
    if (!(await ensureEngine())) {
      addNotice(agentId, startFailureMarker(appId));
      return { queued: false, isRefused: true };
    }
    if (this.isPaused(appId) && !request.allowWhilePaused) {
      console.warn(
        `[KivoAgent:dispatchRun] blocked while paused: appId=${appId} source=${request.source ?? 'system'}`,
      );
      return { queued: false };
    }
    const run = toPendingRun(request);
    if (request.messageId) this.unsentIds.delete(request.messageId);
    if (get().sending) {
      this.waiting.add(run);
      return { queued: true };
    }
    this.start(run);
    return { queued: false };
  }

  /** The user's own stop, which the chat mentions. */
  stop(): void {
    const { agentId, orderedIn } = this.run ?? {};
    this.abort('user');
    for (const id of new Set([agentId, orderedIn?.agentId])) addNotice(id, t('bridge.stopped'));
  }

  /** Stops the current run and drops everything that is queued. Other chats are told of their loss. */
  abort(cause?: Interruption): void {
    const waitingIds = new Set(this.waiting.all.map(({ agentId }) => agentId));
    if (this.run) waitingIds.delete(this.run.agentId);
    for (const agentId of waitingIds) addNotice(agentId, t('bridge.stopped'));
    requestAbort(cause);
    this.waiting.drop();
    this.feedback.clear();
    cancelRepairs();
    this.abandonCurrent();
    this.pausedAppId = '';
    set({ resumableAppId: null, pausedForUser: false, pendingInputRequest: null });
    dropBuildSession();
    closeGatesOfRun();
  }

  /** Ends the current run and starts a repair or else a queued run. True when one follows. */
  finish(): boolean {
    this.clearCurrent();
    return this.feedback.drain() || this.startNext();
  }

  /** Also asks whether to resume the run, unless another one follows. */
  finishInterrupted({ appId, agentId }: ChatPlace): void {
    if (!this.finish()) void offerResume(appId, agentId);
  }

  /** Called before a new session, so that the next message starts a fresh conversation. */
  resetConversation(): void {
    this.pausedAppId = '';
    set({
      activeAppId: null,
      resumableAppId: null,
      pendingInputRequest: null,
      pausedForUser: false,
      totalTokens: 0,
      estimatedCostUsd: 0,
      contextPct: 0,
    });
    // Its answer would go to the next conversation.
    useUIStore.getState().closeGates(({ meta }) => meta?.agentId === MAIN_CHAT_BUCKET);
  }

  pauseForUser(appId: string): void {
    this.pausedAppId = appId;
    // The gate has the same id every time and would otherwise count as answered.
    useUIStore.getState().clearRespondedGate(`pause-${appId}`);
    set({ pausedForUser: true });
  }

  /** Whether the app waits for the user's answer. Runs of other apps continue meanwhile. */
  isPaused(appId: string): boolean {
    return get().pausedForUser && this.pausedAppId !== '' && appId === this.pausedAppId;
  }

  snapshot(): PersistedRuns {
    const { run, waiting, pausedAppId } = this;
    return {
      run: run && withoutMessage(run),
      renderedSeq: run ? Math.max(run.lastSeq, run.renderedSeq) : 0,
      turn: chat().getTurn(run?.agentId ?? ''),
      queue: waiting.all,
      unsentIds: [...this.unsentIds],
      pausedAppId,
      state: pickConversationState(get()),
    };
  }

  /** Continues from the snapshot of an earlier page, after a reload or a restart. */
  async restore(persisted: PersistedRuns): Promise<void> {
    const { state } = persisted;
    markAsUnsent(persisted.unsentIds);
    this.pausedAppId = persisted.pausedAppId;
    this.waiting.restore(persisted.queue);
    const run = persisted.run && !this.run && this.track(persisted.run, persisted.renderedSeq);
    set(state);
    if (run) {
      chat().resumeTurn(run.agentId, persisted.turn);
      await this.rejoin(run);
    } else if (state.resumableAppId && this.waiting.isEmpty) {
      void offerResume(state.resumableAppId);
    } else {
      this.startNext();
    }
  }

  private async dispatchRepair(request: RunRequest): Promise<void> {
    const orderedIn = findOrderingChat(request.appId);
    const { queued } = await this.dispatch({ ...request, orderedIn });
    if (queued || get().sending) return;
    // A refused repair never finishes, so what waits for its end has to go on here.
    abandonRepair(request.appId);
    this.startNext();
  }

  private start(pending: PendingRun): void {
    const { appId, op, agentId } = pending;
    closeGatesOfRun();
    if (isFromUser(pending) && !pending.isResume) set({ checkedAppIds: [] });
    // The next message closes an open question, even if it was queued before the question came.
    takeQuestionOf(agentId);
    const run = this.track(pending);
    chat().markNewTurn(agentId);
    chat().save();
    if (op === 'create' || op === 'update') openBuildSession(appId, agentId, op);
    requestRun(pending)?.then(
      (reply) => this.handleReply(run, reply),
      (error) => this.handleFailure(run, error),
    );
  }

  private startNext(delayMs = 0): boolean {
    if (this.waiting.isEmpty) return false;
    const start = async () => {
      const canRun = isEngineReady() || (await ensureEngine());
      const next = get().sending ? undefined : this.waiting.take();
      if (next && canRun) this.start(next);
      else if (next) this.refuse(next);
    };
    if (delayMs > 0) setTimeout(start, delayMs);
    else void start();
    return true;
  }

  /** For a queued run that finds no model, for example after a logout. */
  private refuse(run: PendingRun): void {
    addNotice(run.agentId, startFailureMarker(run.appId));
    if (run.messageId && !run.holdsAppText) markAsUnsent([run.messageId]);
    if (isDeliveryRepair(run)) abandonRepair(run.appId);
    this.startNext();
  }

  /** Makes the run the current one. */
  private track(pending: PendingRun, renderedSeq = 0): CurrentRun {
    const timers = new RunTimers({
      onStall: isBuildRun(pending) ? undefined : () => this.stopStalled(pending),
      onSilence: () => set(statusInSilence),
      save: () => chat().save(),
    });
    const run = {
      ...pending,
      markers: new MarkerReader(),
      lastSeq: 0,
      renderedSeq,
      build: new BuildTracking(pending),
      timers,
    };
    this.run?.timers.dispose();
    this.run = run;
    if (run.appId === this.pausedAppId) this.pausedAppId = '';
    set({
      ...noRun,
      sending: true,
      typing: true,
      errorMessage: null,
      activeAgentId: run.agentId,
      activeAppId: run.appId,
      resumableAppId: null,
      pausedForUser: Boolean(this.pausedAppId),
    });
    return run;
  }

  /** A run that the main process cut off sends no `run_ended`; only its reply says that it is over. */
  private handleReply(run: CurrentRun, reply: { isOver: boolean } | undefined): void {
    if (!reply?.isOver || this.run !== run || run.isEnding) return;
    failBuild(run);
    this.finish();
  }

  private handleFailure(run: CurrentRun, error: unknown): void {
    if (this.isAbandoned(run.runId)) return;
    if (hasCode(error, 'CONNECTION_LOST')) {
      void this.reconnect(run);
      return;
    }
    console.error('[KivoAgent] run error:', error);
    addNotice(run.agentId, errorMarker({ error: messageOf(error) }));
    if (this.run !== run) return;
    failBuild(run);
    // The engine may be gone. Starting it again is harmless if it still runs.
    set({ engineStatus: 'idle' });
    this.clearCurrent();
    this.startNext(60);
  }

  /** The run may still be going. Saves first: if the program is quitting, its next start restores it. */
  private reconnect(run: CurrentRun): Promise<void> {
    chat().save();
    run.renderedSeq = Math.max(run.lastSeq, run.renderedSeq);
    run.lastSeq = 0;
    run.markers = new MarkerReader();
    return this.rejoin(run);
  }

  /** Has the main process replay the run's events from the start, and waits for its end. */
  private async rejoin(run: CurrentRun): Promise<void> {
    try {
      this.handleReply(run, await desktopAPI()?.kivoagentRejoinRun?.(run.runId));
    } catch (error) {
      if (hasCode(error, 'RUN_GONE')) await this.finishLostRun(run);
      else this.handleFailure(run, error);
    }
  }

  /** The run ended with the previous process. Its partial answer is in the engine's transcript. */
  private async finishLostRun(run: CurrentRun): Promise<void> {
    const { runId, appId, agentId, source, orderedIn } = run;
    // Nothing waits for the answer to its question any more.
    set({ activeGateId: null, activeGateAgentId: null });
    closeGatesOfRun();
    await startEngine();
    if (this.isAbandoned(runId)) return;
    renderFinalText(agentId, await readLastAnswer(appId, agentId).catch(() => ''));
    chat().finishAllRunningActivities(agentId, 'cancelled');
    // Nobody has asked for a run that the desktop began by itself, nor sees its chat.
    if (source === 'feedback' && !orderedIn) this.finish();
    else this.finishInterrupted(orderedIn ?? run);
  }

  private stopStalled({ runId, agentId }: PendingRun): void {
    console.warn(
      `[KivoAgent] chat run stalled for ${CHAT_RUN_STALL_MS}ms — aborting runId=${runId}`,
    );
    requestAbort('timeout');
    addNotice(agentId, t('bridge.runStalled'));
    if (this.run) failBuild(this.run);
    this.abandonCurrent();
    set({ cancelling: false });
    this.startNext(80);
  }

  private abandonCurrent(): void {
    if (this.run) {
      this.abandonedRunIds.add(this.run.runId);
      chat().finishAllRunningActivities(this.run.agentId, 'cancelled');
    }
    this.clearCurrent();
  }

  private clearCurrent(): void {
    this.run?.timers.dispose();
    this.run = null;
    set(noRun);
    chat().save();
  }
}

/** A program or a bot may be asking too. The main process withdraws what the run's programs ask. */
const closeGatesOfRun = () =>
  useUIStore.getState().closeGates(({ type }) => type !== 'command-approval');

/** Errors cross the process border as text, with their code in front. */
const hasCode = (error: unknown, code: string) => messageOf(error).startsWith(`${code}:`);

function addNotice(agentId: string | undefined, content: string): void {
  if (agentId) chat().addMessage(agentId, { role: 'assistant', content });
}

/** They go with the next message, or when the user sends them again. */
function markAsUnsent(ids: readonly string[] = []): void {
  if (ids.length === 0) return;
  const messages = chat()
    .getMessages(MAIN_CHAT_BUCKET)
    .map((one) => (ids.includes(one.id) ? { ...one, awaitsModel: true as const } : one));
  chat().setMessages(MAIN_CHAT_BUCKET, messages);
}
