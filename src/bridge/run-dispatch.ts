// How a message becomes one run of the engine. One run at a time; the others wait their turn.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useAppStore } from '../store/app-store.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { getT, useUIStore } from '../store/ui/ui-store.ts';
import { noRun, pickTalkState, useKivoAgentBridge } from './bridge-store.ts';
import { resolveMessageBucket } from './buckets.ts';
import { startEngine } from './engine-start.ts';
import { errorMarker } from './error-payload.ts';
import { FeedbackQueue } from './feedback-queue.ts';
import { type KeptWork, keepWork } from './kept-work.ts';
import { statusInSilence } from './run-status.ts';
import { isBuildRun, newRunId, type PendingRun, type RunRequest } from './run-types.ts';
import { rejoinRun } from './take-up-work.ts';

export const CHAT_RUN_STALL_MS = 300_000;
/** So long without a word is told. */
const SILENCE_MS = 30_000;
/** A crash takes at most the text of so long. */
const SAVE_EVERY_MS = 5_000;

/** The run in flight, with what its events add up to. */
export interface CurrentRun extends PendingRun {
  /** The end of its text, which the next piece may complete. */
  unfinishedMarker: string;
  /** The number of its last event that this page has taken in. */
  heard: number;
  /** Events up to this number were dealt with before the page was reloaded. */
  shown: number;
  gotAppReadyMarker: boolean;
}

const { setState: set, getState: get } = useKivoAgentBridge;
const chat = () => useChatStore.getState();

let current: CurrentRun | null = null;
let pausedAppId = '';
let queue: PendingRun[] = [];
let stallTimer: ReturnType<typeof setTimeout> | undefined;
let silenceTimer: ReturnType<typeof setTimeout> | undefined;
let saveTimer: ReturnType<typeof setInterval> | undefined;

export const getCurrentRun = () => current;

/** Runs that were given up here; what the engine still says of them belongs to no message. */
const abandonedRuns = new Set<string>();
export const isAbandoned = (runId: string | null) => runId !== null && abandonedRuns.has(runId);

export const feedback = new FeedbackQueue(dispatchRepair, {
  onQueued: () => {
    if (!get().sending) feedback.drain();
  },
  onDrainFailed: () => startNextRun(),
});

/** Problems of an app, for the agent to repair by itself. */
export const sendKivoAgentFeedback = (text: string, appId: string, op?: PendingRun['op']) =>
  feedback.add(text, appId, op);

async function dispatchRepair(request: RunRequest): Promise<void> {
  await dispatchRun(request);
  // It may have been refused, and then no end of a run lets the others go on.
  if (!get().sending) startNextRun();
}

export async function dispatchRun(request: RunRequest): Promise<{ queued: boolean }> {
  const { appId, agentId } = request;
  const say = (content: string) => {
    if (agentId) chat().addMessage(agentId, { role: 'assistant', content });
  };
  if (!desktopAPI()?.kivoagentRun) {
    say(getT().engineMissing);
    return { queued: false };
  }
  if (!(await ensureEngine())) {
    say(errorMarker({ ...startFailure(), appId: appId || MAIN_CHAT_APP_ID }));
    return { queued: false };
  }
  if (isPaused(appId) && !request.allowWhilePaused) {
    console.warn(
      `[KivoAgent:dispatchRun] blocked while paused: appId=${appId} source=${request.source ?? 'system'}`,
    );
    return { queued: false };
  }
  const run: PendingRun = {
    runId: newRunId(),
    message: request.message,
    appId,
    op: request.op ?? 'chat',
    agentId: agentId ?? resolveMessageBucket({ appId, provider: MAIN_CHAT_BUCKET }),
    source: request.source ?? 'system',
    ...(request.runContext !== undefined && { runContext: request.runContext }),
  };
  if (get().sending) {
    queue.push(run);
    if (run.source === 'chat') {
      chat().addMessage(run.agentId, { role: 'assistant', content: getT().messageQueued });
    }
    return { queued: true };
  }
  startRun(run);
  return { queued: false };
}

/** The open question of this chat, which the message settles one way or another. */
export function takeQuestionOf(agentId: string) {
  const { pendingInputRequest } = get();
  if (pendingInputRequest?.agentId !== agentId) return undefined;
  set({ pendingInputRequest: null, pausedForUser: false });
  return pendingInputRequest;
}

export function sendAbort(): void {
  desktopAPI()
    ?.kivoagentAbort?.()
    .catch(() => {});
  const build = useBuildProgress.getState();
  const session = build.sessions.kivoagent;
  const isDraft = session?.op === 'create' && useAppStore.getState().isDraftApp(session.appId);
  queue = [];
  feedback.clear();
  abandonCurrentRun();
  pausedAppId = '';
  set({ resumableAppId: null, pausedForUser: false, pendingInputRequest: null });
  if (session && isDraft) {
    build.setError('kivoagent', session.appId, getT().creationCancelled);
  } else {
    build.clearSession('kivoagent');
  }
  useUIStore.getState().clearActiveGate();
}

export function confirmAction(toolCallId: string, approved: boolean): void {
  desktopAPI()
    ?.kivoagentConfirmAction?.(toolCallId, approved)
    .catch(() => {});
  set({ activeGateId: null, activeGateAgentId: null });
}

/** Before a new chat session: the next message starts a new conversation. */
export function resetConversationState(): void {
  pausedAppId = '';
  set({
    activeAppId: null,
    resumableAppId: null,
    pendingInputRequest: null,
    pausedForUser: false,
    totalTokens: 0,
    estimatedCostUsd: 0,
    contextPct: 0,
  });
}

export function pauseForUser(appId: string): void {
  pausedAppId = appId;
  // The question has the same id each time, and would count as answered.
  useUIStore.getState().clearRespondedGate(`pause-${appId}`);
  set({ pausedForUser: true });
}

/** The app waits for an answer; the others go on meanwhile. */
export const isPaused = (appId: string) =>
  get().pausedForUser && pausedAppId !== '' && appId === pausedAppId;

/** Every event of any run is a sign of life. */
export function armRunWatchdog(): void {
  clearTimeout(stallTimer);
  const run = current;
  if (!run || isBuildRun(run)) return;
  stallTimer = setTimeout(() => {
    if (current === run && get().sending) stopStalledRun(run);
  }, CHAT_RUN_STALL_MS);
}

/** The engine itself gives signs of life all the time; this waits for the model. */
export function armSilenceNotice(): void {
  clearTimeout(silenceTimer);
  silenceTimer = setTimeout(
    () => set((state) => statusInSilence(state, useUIStore.getState().locale)),
    SILENCE_MS,
  );
}

/** The run is over: repairs go first, then what waits. True when something follows. */
export function finishRun(): boolean {
  forgetCurrentRun();
  return feedback.drain() || startNextRun();
}

/** The work of this moment, for a page that goes on with it. */
keepWork(() => ({
  run: current && withoutMessage(current),
  shown: current ? Math.max(current.heard, current.shown) : 0,
  turn: chat().getTurn(current?.agentId ?? ''),
  queue,
  pausedAppId,
  state: pickTalkState(get()),
}));

const withoutMessage = ({ runId, appId, op, agentId, source }: PendingRun): PendingRun => ({
  runId,
  appId,
  op,
  agentId,
  source,
  message: '',
});

/** Goes on with what an earlier page worked at; answers the run that it waited for. */
export function takeUpWork(work: KeptWork): CurrentRun | null {
  pausedAppId = work.pausedAppId;
  queue = [...work.queue, ...queue];
  set(work.state);
  if (!work.run || current) return null;
  const run = followRun(work.run, work.shown);
  set(work.state);
  chat().resumeTurn(run.agentId, work.turn);
  return run;
}

function followRun(run: PendingRun, shown = 0): CurrentRun {
  const followed = { ...run, unfinishedMarker: '', heard: 0, shown, gotAppReadyMarker: false };
  current = followed;
  if (run.appId === pausedAppId) pausedAppId = '';
  set({
    ...noRun,
    sending: true,
    typing: true,
    errorMessage: null,
    activeAgentId: run.agentId,
    activeAppId: run.appId,
    resumableAppId: null,
    pausedForUser: Boolean(pausedAppId),
  });
  armRunWatchdog();
  armSilenceNotice();
  saveTimer = setInterval(() => chat().save(), SAVE_EVERY_MS);
  return followed;
}

function startRun(run: PendingRun): void {
  useUIStore.getState().clearActiveGate();
  // What is said next settles an open question, also when it was queued before the question came.
  takeQuestionOf(run.agentId);
  const started = followRun(run);
  chat().markNewTurn(run.agentId);
  chat().save();
  if (run.op === 'create' || run.op === 'update') {
    useBuildProgress
      .getState()
      .startSession('kivoagent', run.appId, run.appId, run.op, run.agentId);
  }
  const { runId, message, appId, op, agentId, runContext } = run;
  desktopAPI()
    ?.trackEvent?.('agent_run', {
      appId: appId.slice(0, 64),
      op: op.slice(0, 32),
      agentId: agentId.slice(0, 64),
    })
    .catch(() => {});
  desktopAPI()
    ?.kivoagentRun?.({
      message,
      appId,
      op,
      routeAgentId: agentId,
      runId,
      locale: useUIStore.getState().locale,
      ...(runContext !== undefined && { runContext }),
    })
    .then(
      (reply) => endWithReply(started, reply),
      (error) => failRun(started, error),
    );
}

/** A run that was cut off says no more, and yet it is over. */
export function endWithReply(run: CurrentRun, reply: { isOver: boolean } | undefined): void {
  if (reply?.isOver && current === run) finishRun();
}

export function failRun(run: CurrentRun, error: unknown): void {
  if (isAbandoned(run.runId)) return;
  const text = messageOf(error);
  if (text.includes('The connection was lost')) {
    void reconnectRun(run);
    return;
  }
  console.error('[KivoAgent] run error:', error);
  chat().addMessage(run.agentId, { role: 'assistant', content: errorMarker({ error: text }) });
  if (current !== run) return;
  // The engine itself may be lost. Starting one that runs changes nothing.
  set({ engineStatus: 'idle' });
  forgetCurrentRun();
  startNextRun(60);
}

/** The run may go on without us. If the program has ended, its next start takes the run up. */
function reconnectRun(run: CurrentRun): Promise<void> {
  chat().save();
  const shown = Math.max(run.heard, run.shown);
  // All of it is told again, as to a page that was reloaded.
  Object.assign(run, { shown, heard: 0, unfinishedMarker: '' });
  return rejoinRun(run);
}

export function startNextRun(delayMs = 0): boolean {
  if (queue.length === 0) return false;
  const start = async () => {
    if (!isEngineReady()) await ensureEngine();
    const next = get().sending ? undefined : queue.shift();
    if (next) startRun(next);
  };
  if (delayMs > 0) setTimeout(start, delayMs);
  else void start();
  return true;
}

function abandonCurrentRun(): void {
  if (current) {
    abandonedRuns.add(current.runId);
    chat().finishAllRunningActivities(current.agentId, 'cancelled');
  }
  forgetCurrentRun();
}

function forgetCurrentRun(): void {
  clearTimeout(stallTimer);
  clearTimeout(silenceTimer);
  clearInterval(saveTimer);
  current = null;
  set(noRun);
  chat().save();
}

function stopStalledRun(run: CurrentRun): void {
  console.warn(
    `[KivoAgent] chat run stalled for ${CHAT_RUN_STALL_MS}ms — aborting runId=${run.runId}`,
  );
  desktopAPI()
    ?.kivoagentAbort?.()
    .catch(() => {});
  chat().addMessage(run.agentId, { role: 'assistant', content: getT().runStalled });
  abandonCurrentRun();
  set({ cancelling: false });
  startNextRun(80);
}

function isEngineReady(): boolean {
  const { engineStatus, _configVersion, _engineConfigVersion } = get();
  return engineStatus === 'running' && _configVersion === _engineConfigVersion;
}

/** False when none can run. */
export async function ensureEngine(): Promise<boolean> {
  if (isEngineReady()) return true;
  const { _configVersion, _engineConfigVersion } = get();
  if (_configVersion !== _engineConfigVersion) {
    console.log(
      `[KivoAgent:dispatchRun] config stale (v${_engineConfigVersion} → v${_configVersion}), restarting engine`,
    );
  }
  return startEngine();
}

function startFailure() {
  const { errorMessage, engineUiState } = get();
  const isKeyMissing = ['no-config', 'no-apikey', 'auth-failed'].includes(engineUiState);
  return {
    error: errorMessage || (isKeyMissing ? 'API key not configured' : 'Engine failed to start'),
    code: isKeyMissing ? 'authentication_error' : undefined,
    recoverable: false,
  };
}
