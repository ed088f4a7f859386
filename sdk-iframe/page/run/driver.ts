// Starts, resumes and stops runs, and passes later messages to the active one.
import type { PlannedRunRequest } from '../../../contracts/authoring/run-request.ts';
import { pastedPartsOf } from '../../../contracts/pasted-parts.ts';
import { createInitialState } from '../../runtime/progress-reducer.ts';
import { foldEarlierCards } from '../cards/lifecycle.ts';
import { askHost, createId, postToHost } from '../host/channel.ts';
import { addNotice, getRecentConversationContext, upsertNotice } from '../items.ts';
import {
  keepForLater,
  keepQueuedMessagesLast,
  queueNoticeId,
  settleMessages,
} from '../owed-messages.ts';
import { saveNow } from '../persistence/save.ts';
import { buildCliAuthoringPrompt } from '../prompt/cli-prompt.ts';
import { pathsOf } from '../prompt/requests.ts';
import { answerWaitingMessage } from '../prompt/routing.ts';
import { DIRECT_RUN_PREFIX, requestAbort, sendLiveInput } from '../server-api.ts';
import {
  editsExistingApp,
  getState,
  type Job,
  type Run,
  setState,
  transcript,
  watchConversation,
  whileWaiting,
} from '../state.ts';
import { t } from '../texts/catalog.ts';
import { closeDeliveredRun, endRun, type RunEnd } from './end-run.ts';
import { followNewRun, followResumedRun, followStoppedRun } from './follow-run.ts';

const prepareTimeoutMs = 120_000;
const repeatAbortMs = 1000;

let lastTurn: Promise<unknown> = Promise.resolve();
/** The conversation that the last turn belongs to. */
let turnConversation = 0;

/**
 * Tasks that may start a run take turns, so that a second one finds the run and joins it. A task
 * is dropped if its conversation is cleared first.
 */
export function inTurn(task: () => Promise<void>): void {
  const isCurrent = watchConversation();
  const { conversation } = getState();
  // A task that was given up may still wait for its answer, and holds nobody back.
  const previous = conversation === turnConversation ? lastTurn : Promise.resolve();
  turnConversation = conversation;
  const turn = previous.then(() => (isCurrent() ? task() : undefined));
  lastTurn = whileWaiting(turn).catch((error) => {
    console.error('[sdk-iframe] a message could not be handled', error);
    addNotice(t('chat.failed'), 'error');
  });
}

/** Gives the job to the active run, or starts one. Resolves as soon as a run has it. */
export async function submitJob(job: Job): Promise<void> {
  const { run, isEmbedded, runtimeMode } = getState();
  if (run?.isDirect) {
    settleMessages(job.messages);
    return addNotice(t('chat.directRunBusy'));
  }
  if (run) return void joinRun(run, job);
  if (runtimeMode === 'cli' && !job.plan) return runCliPrompt(job);
  closeDeliveredRun();
  const isCurrent = watchConversation();
  const prepared = isEmbedded && editsExistingApp() ? await prepareInHost(job) : job;
  if (!prepared || !isCurrent()) {
    postToHost({ type: 'chat_done' });
    if (isCurrent()) startQueuedJob();
    return;
  }
  // An `init` may have resumed a run meanwhile.
  if (getState().run) return submitJob(job);
  foldEarlierCards();
  settleMessages(job.messages);
  // The prefix tells the main process not to merge what the run installs.
  const started = beginRun(createId('create-run'), { isResumed: false, lastSeq: 0 });
  void finishRun(started, followNewRun(started, buildRunRequest(started, prepared)));
}

function runCliPrompt(job: Job): void {
  const prompt = buildCliAuthoringPrompt(job.prompt, [], getState().config);
  settleMessages(job.messages);
  const run = beginRun(createId(DIRECT_RUN_PREFIX), { isResumed: false, lastSeq: 0 });
  void finishRun(run, followNewRun(run, buildRunRequest(run, { ...job, prompt })));
}

export function resumeRun(runId: string, lastSeq: number): void {
  closeDeliveredRun();
  const run = beginRun(runId, { isResumed: true, lastSeq });
  void finishRun(run, followResumedRun(run));
}

export function stopRun(): void {
  const { run, lastRunId } = getState();
  // A run that the page has lost may still be working.
  if (lastRunId) requestAbort(lastRunId);
  if (!run) return;
  // The stop may have overtaken the request that starts the run.
  if (run.lastSeq === 0) setTimeout(requestAbort, repeatAbortMs, run.id);
  endAndGoOn(run, { kind: 'stopped' });
  if (!run.isDirect) void followStoppedRun(run);
}

/** The host switches to the branch copy and adds what the agent must know of it. */
async function prepareInHost(job: Job): Promise<Job | undefined> {
  const requestId = createId('prepare');
  const answer = await askHost<'prepare_prompt_result'>(
    requestId,
    { type: 'prepare_prompt', requestId, prompt: job.prompt },
    prepareTimeoutMs,
  );
  if (answer && !answer.error) {
    const localPaths = [...(answer.localPaths ?? []), ...job.localPaths];
    return { ...job, prompt: answer.prompt || job.prompt, localPaths };
  }
  settleMessages(job.messages);
  addNotice(answer?.error ?? t('chat.prepareTimedOut'), 'error');
  return undefined;
}

function beginRun(id: string, start: Pick<Run, 'isResumed' | 'lastSeq'>): Run {
  const run: Run = {
    ...start,
    id,
    isDirect: id.startsWith(DIRECT_RUN_PREFIX),
    appId: getState().config.appId,
    controller: new AbortController(),
    isOrchestrator: true,
    hasAnnouncedPreview: false,
    progress: createInitialState(id),
    lastEventAt: Date.now(),
  };
  transcript.beginRun(id);
  if (start.lastSeq > 0) transcript.noteResume();
  setState({ run, lastRunId: id });
  postToHost({ type: 'run_started', runId: id, runtimeMode: run.isDirect ? 'cli' : 'sdk' });
  postToHost({ type: 'assistant_start' });
  // `run_started` has reset the host's resume point.
  saveNow();
  return run;
}

function buildRunRequest({ id, appId }: Run, job: Job): PlannedRunRequest {
  const { plan, earlier = [] } = job;
  const localPaths = pathsOf([job, ...earlier]);
  const transcriptContext = getRecentConversationContext();
  const known = [job.prompt, ...transcriptContext.map(({ text }) => text)];
  const missing = earlier
    .map(({ text }) => text.trim())
    .filter((text) => !known.some((one) => one.includes(text)));
  const { config, locale } = getState();
  const { route, upstreamModel, existingApp, aliasAppId } = config;
  // An earlier message may only have been answered, but this run reads it too.
  const hasPastedText = pastedPartsOf([...missing, ...known].join('\n')).length > 0;
  return {
    ...route,
    upstreamModel,
    locale,
    permissionMode: 'bypassPermissions',
    runId: id,
    appId,
    // A plan knows whether it creates or edits.
    ...(plan ?? { existingApp }),
    supersedesAppId: aliasAppId,
    prompt: [...missing, job.prompt].join('\n\n'),
    ...(hasPastedText && { hasPastedText }),
    ...(localPaths.length > 0 && { localPaths }),
    ignoresPromptPaths: true,
    transcriptContext,
  };
}

async function finishRun(run: Run, following: Promise<RunEnd>): Promise<void> {
  const end = await following;
  // A stop has ended the run already.
  if (getState().run === run) endAndGoOn(run, end);
}

function endAndGoOn(run: Run, end: RunEnd): void {
  endRun(run, end);
  startQueuedJob();
}

/** Call it when the queue's messages have no run left whose end would start the next of them. */
export function startQueuedJob(): void {
  const [next, ...followUps] = getState().followUps;
  if (!next) return;
  keepQueuedMessagesLast();
  setState({ followUps });
  inTurn(async () => {
    if (!(await answerWaitingMessage(next))) return submitJob(next);
    startQueuedJob();
  });
}

async function joinRun(run: Run, job: Job): Promise<void> {
  // After a reload, the agent's receipt must still match the message.
  const id = job.messages?.[0]?.id ?? createId('follow-up');
  keepForLater(job);
  setState(({ followUps }) => ({ followUps: [...followUps, { ...job, id }] }));
  // Live input is text only, so attachments wait for the next run. But a planned run goes on only
  // when it gets the answer to its question.
  const isAwaited = job.earlier !== undefined && !run.isOrchestrator;
  const isAccepted =
    (isAwaited || job.localPaths.length === 0) &&
    (await sendLiveInput(run.id, {
      prompt: job.prompt,
      clientInputId: id,
      ...(pastedPartsOf(job.prompt).length > 0 && { hasPastedText: true }),
    }));
  if (getState().run !== run) return;
  upsertNotice(queueNoticeId(run), t(isAccepted ? 'chat.inputAccepted' : 'chat.inputQueued'));
}
