// Turns messages into engine runs: one run at a time, with a queue for the rest.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { ensureEngine, isEngineReady, startEngine } from '../model-config/engine-start.ts';
import { noRun, pickConversationState, useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { readLastAnswer } from '../store/sessions/session-store.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { abandonRepair, cancelRepairs, isDeliveryRepair } from './app-ready.ts';
import { resolveMessageBucket } from './buckets.ts';
import { failBuild } from './build-end.ts';
import { BuildTracking, dropBuildSession, openBuildSession } from './delivery/build-tracking.ts';
import { errorMarker } from './error-payload.ts';
import { FeedbackQueue } from './feedback-queue.ts';
import { MarkerReader } from './marker-reader.ts';
import type { PersistedRuns } from './persisted-runs.ts';
import { takeQuestionOf } from './questions.ts';
import { renderFinalText } from './render-event.ts';
import { offerResume } from './resume-offer.ts';
import { statusInSilence } from './run-status.ts';
import { CHAT_RUN_STALL_MS, RunTimers } from './run-timers.ts';
import {
  type CurrentRun,
  isBuildRun,
  newRunId,
  type PendingRun,
  type RunRequest,
} from './run-types.ts';

const { setState: set, getState: get } = useKivoAgentBridge;
const chat = () => useChatStore.getState();

export class RunDispatcher {
  readonly feedback = new FeedbackQueue((request) => this.dispatchRepair(request), {
    onQueued: () => {
      if (!get().sending) this.feedback.drain();
    },
    onDrainFailed: () => this.startNext(),
  });
  private run: CurrentRun | null = null;
  private queue: PendingRun[] = [];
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
      addNotice(agentId, startErrorMarker(appId));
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
      this.queue.push(run);
      if (run.source === 'chat') {
        addNotice(run.agentId, t('bridge.messageQueued'), queueNoticeId(run));
      }
      return { queued: true };
    }
    this.start(run);
    return { queued: false };
  }

  /** The user's own stop, which leaves a word in the chat. */
  stop(): void {
    const agentId = this.run?.agentId;
    this.abort();
    if (agentId) addNotice(agentId, t('bridge.stopped'));
  }

  /** Stops the current run and drops everything that is queued. */
  abort(): void {
    requestAbort();
    this.queue.forEach(removeQueueNotice);
    this.queue = [];
    this.feedback.clear();
    cancelRepairs();
    this.abandonCurrent();
    this.pausedAppId = '';
    set({ resumableAppId: null, pausedForUser: false, pendingInputRequest: null });
    dropBuildSession();
    useUIStore.getState().clearActiveGate();
  }

  /** Whether messages of this chat wait for the end of another chat's run. */
  isWaiting(agentId: string): boolean {
    return this.queue.some((run) => run.agentId === agentId);
  }

  dropWaiting(agentId: string): void {
    const dropped = this.queue.filter((run) => run.agentId === agentId);
    this.queue = this.queue.filter((run) => run.agentId !== agentId);
    dropped.forEach(removeQueueNotice);
  }

  /** Ends the current run and starts a repair or else a queued run. True when one follows. */
  finish(): boolean {
    this.clearCurrent();
    return this.feedback.drain() || this.startNext();
  }

  /** Also asks whether to resume the run, unless another one follows. */
  finishInterrupted({ appId, agentId, source }: CurrentRun): void {
    // The next message takes the place of the question, and discards what the run had changed.
    if (source === 'chat' && this.queue.length > 0) addNotice(agentId, t('bridge.runUndone'));
    // Saved in one step with the end of the run: a program that quits may close the page right after.
    set({ resumableAppId: appId });
    if (!this.finish()) offerResume(appId, agentId);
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
    const { activeGate, clearActiveGate } = useUIStore.getState();
    if (activeGate?.meta?.agentId === MAIN_CHAT_BUCKET) clearActiveGate();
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
    const { run, queue, pausedAppId } = this;
    return {
      run: run && withoutMessage(run),
      renderedSeq: run ? Math.max(run.lastSeq, run.renderedSeq) : 0,
      turn: chat().getTurn(run?.agentId ?? ''),
      queue,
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
    this.queue = [...persisted.queue, ...this.queue];
    const run = persisted.run && !this.run && this.track(persisted.run, persisted.renderedSeq);
    set(state);
    if (run) {
      chat().resumeTurn(run.agentId, persisted.turn);
      await this.rejoin(run);
    } else if (state.resumableAppId && this.queue.length === 0) {
      offerResume(state.resumableAppId);
    } else {
      this.startNext();
    }
  }

  private async dispatchRepair(request: RunRequest): Promise<void> {
    const { queued } = await this.dispatch(request);
    if (queued || get().sending) return;
    // A refused repair never finishes, so what waits for its end has to go on here.
    abandonRepair(request.appId);
    this.startNext();
  }

  private start(pending: PendingRun): void {
    const { appId, op, agentId } = pending;
    useUIStore.getState().clearActiveGate();
    // The next message closes an open question, even if it was queued before the question came.
    takeQuestionOf(agentId);
    removeQueueNotice(pending);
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
    if (this.queue.length === 0) return false;
    const start = async () => {
      const canRun = isEngineReady() || (await ensureEngine());
      const next = get().sending ? undefined : this.queue.shift();
      if (next && canRun) this.start(next);
      else if (next) this.refuse(next);
    };
    if (delayMs > 0) setTimeout(start, delayMs);
    else void start();
    return true;
  }

  /** For a queued run that finds no model, for example after a logout. */
  private refuse(run: PendingRun): void {
    removeQueueNotice(run);
    addNotice(run.agentId, startErrorMarker(run.appId));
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
    const { runId, appId, agentId } = run;
    await startEngine();
    if (this.isAbandoned(runId)) return;
    renderFinalText(agentId, await readLastAnswer(appId, agentId).catch(() => ''));
    chat().finishAllRunningActivities(agentId, 'cancelled');
    this.finishInterrupted(run);
  }

  private stopStalled({ runId, agentId }: PendingRun): void {
    console.warn(
      `[KivoAgent] chat run stalled for ${CHAT_RUN_STALL_MS}ms — aborting runId=${runId}`,
    );
    requestAbort();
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

/** Errors cross the process border as text, with their code in front. */
const hasCode = (error: unknown, code: string) => messageOf(error).startsWith(`${code}:`);

function addNotice(agentId: string | undefined, content: string, id?: string): void {
  if (agentId) chat().addMessage(agentId, { role: 'assistant', content, ...(id && { id }) });
}

/** They go with the next message, or when the user sends them again. */
function markAsUnsent(ids: readonly string[] = []): void {
  if (ids.length === 0) return;
  const messages = chat()
    .getMessages(MAIN_CHAT_BUCKET)
    .map((one) => (ids.includes(one.id) ? { ...one, awaitsModel: true as const } : one));
  chat().setMessages(MAIN_CHAT_BUCKET, messages);
}

const queueNoticeId = ({ runId }: PendingRun) => `queued-${runId}`;

function removeQueueNotice(run: PendingRun): void {
  const messages = chat().getMessages(run.agentId);
  const others = messages.filter(({ id }) => id !== queueNoticeId(run));
  if (others.length < messages.length) chat().setMessages(run.agentId, others);
}

function toPendingRun({
  message,
  appId,
  op,
  agentId,
  source,
  runContext,
  isAnswer,
  isResume,
}: RunRequest): PendingRun {
  return {
    runId: newRunId(),
    message,
    appId,
    op: op ?? 'chat',
    agentId: agentId ?? resolveMessageBucket({ appId, provider: MAIN_CHAT_BUCKET }),
    source: source ?? 'system',
    ...(isAnswer && { isAnswer }),
    ...(isResume && { isResume }),
    ...(runContext !== undefined && { runContext }),
  };
}

function withoutMessage(run: PendingRun): PendingRun {
  const { runId, appId, op, agentId, source, isAnswer } = run;
  return { runId, appId, op, agentId, source, ...(isAnswer && { isAnswer }), message: '' };
}

function requestRun(run: PendingRun) {
  const { runId, message, appId, op, agentId, source, runContext, isResume } = run;
  desktopAPI()
    ?.trackEvent?.('agent_run', {
      appId: appId.slice(0, 64),
      op: op.slice(0, 32),
      agentId: agentId.slice(0, 64),
    })
    .catch(() => {});
  return desktopAPI()?.kivoagentRun?.({
    message,
    appId,
    op,
    ...(isResume && { kind: 'resume' }),
    ...(isDeliveryRepair(run) && { kind: 'repair' }),
    ...(source === 'feedback' && { isUnattended: true }),
    routeAgentId: agentId,
    runId,
    locale: useUIStore.getState().locale,
    ...(runContext !== undefined && { runContext }),
  });
}

function requestAbort(): void {
  desktopAPI()
    ?.kivoagentAbort?.()
    .catch(() => {});
}

function startErrorMarker(appId: string): string {
  const { errorMessage, engineUiState } = get();
  const isKeyMissing = ['no-config', 'no-apikey', 'auth-failed'].includes(engineUiState);
  return errorMarker({
    error: errorMessage || (isKeyMissing ? 'API key not configured' : 'Engine failed to start'),
    code: isKeyMissing ? 'authentication_error' : undefined,
    recoverable: false,
    appId: appId || MAIN_CHAT_APP_ID,
  });
}
