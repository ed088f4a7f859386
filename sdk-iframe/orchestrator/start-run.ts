// A run's life: its stream, its abort controller and time limit, and its one end event.
import { foldWhitespace } from '../../contracts/authoring/request-text.ts';
import type { RunResult } from '../../contracts/authoring/run-request.ts';
import { readWorkspaceLock } from '../../contracts/authoring/workspace.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import { collectLocalReferences, type LocalReference } from '../prompts/local-references.ts';
import { createKeyMask } from '../runs/key-mask.ts';
import type { RunEventStream } from '../runs/run-event-stream.ts';
import type { ServerContext } from '../server/context.ts';
import { uploadAuthoringDiagnostic } from '../server/diagnostics.ts';
import { walkTree } from '../workspace/listing.ts';
import { inWorkspaceTurn } from '../workspace/prepare.ts';
import type { OrchestratorRun, RunOrder } from './run-state.ts';
import { failed, performRun, type RunEnd } from './run-steps.ts';
import { createRunTranslator } from './texts.ts';
import { Timeline } from './timeline.ts';

const timeLimitReason = 'run-time-limit';

/** The run goes on without a reader. A run id that is already known starts nothing. */
export function startOrchestratorRun(server: ServerContext, order: RunOrder): RunEventStream {
  const { runId, appId, cwd } = order;
  const installed = server.installedApps.getInstalledAppReference(appId);
  const op = installed ? 'update' : 'create';
  const references = withPreviousReferences(server, order);
  const { stream, isNew } = server.streams.start(runId, {
    status: 'running',
    op,
    runtimeMode: 'cli',
    appId,
    draftAppId: appId,
    targetAppId: installed?.appId,
    workspaceDir: cwd,
    cwd,
    references: pathsOf(references.filter(({ isEarlier }) => !isEarlier)),
    earlierReferences: pathsOf(references.filter(({ isEarlier }) => isEarlier)),
  });
  if (isNew) {
    superviseRun(server, { ...order, references }, stream, op).catch((error) =>
      console.error(`[orchestrator-create] runId=${runId} could not record its end:`, error),
    );
  }
  return stream;
}

const pathsOf = (references: readonly LocalReference[]) => references.map(({ path }) => path);

/**
 * What the user says after a run that broke off, or only answered or asked, is still about the
 * attachments of that run. Later requests may come back to them.
 */
function withPreviousReferences(
  { runStore }: ServerContext,
  { cwd, references }: RunOrder,
): LocalReference[] {
  const lastRunId = readWorkspaceLock(cwd)?.runId ?? '';
  const wasDelivered = runStore
    .readEvents(lastRunId)
    .some(({ event, data }) => event === 'cli_done' && data.outcome === 'delivered');
  const { references: last = [], earlierReferences = [] } = runStore.readRun(lastRunId) ?? {};
  const collect = (localPaths: string[]) => collectLocalReferences({ prompt: '', localPaths });
  const open = collect([...pathsOf(references), ...(wasDelivered ? [] : last)]);
  const earlier = collect([...(wasDelivered ? last : []), ...earlierReferences])
    .filter(({ path }) => !pathsOf(open).includes(path))
    .map((reference) => ({ ...reference, isEarlier: true as const }));
  return [...open, ...earlier];
}

async function superviseRun(
  server: ServerContext,
  order: RunOrder,
  stream: RunEventStream,
  op: string,
): Promise<void> {
  const { runId, appId, supersedesAppId = '', cwd } = order;
  const installedAppId = toReverseDnsAppId(appId) ?? appId;
  // Under the installed ids, so that a run supersedes one that named the app by its draft id.
  const { abortController, cleanup } = server.registry.createRunController(
    installedAppId,
    toReverseDnsAppId(supersedesAppId) ?? undefined,
    runId,
  );
  const { signal } = abortController;
  const timer = setTimeout(
    () => abortController.abort(timeLimitReason),
    server.config.runTimeoutMs,
  );
  const mask = createKeyMask(order.route.apiKey || (process.env.KIVOSTRELL_MODEL_API_KEY ?? ''));
  const emit: OrchestratorRun['emit'] = (event, data) => void stream.append(event, mask(data));
  const t = createRunTranslator(order.locale);
  const timeline = new Timeline(emit, t);
  const run: OrchestratorRun = {
    ...order,
    server,
    installedAppId,
    signal,
    emit,
    timeline,
    t,
    say: (line) => timeline.say(line),
    unfinishedWork: undefined,
    journeysBefore: undefined,
    isContentRefused: false,
    remarks: [],
    hasBegunInstall: false,
    asked: [],
  };

  emit('cli_session', { model: 'orchestrator' });
  const end = mask(
    await inWorkspaceTurn(cwd, () => performRun(run)).catch((error) =>
      signal.aborted
        ? describeAbort(run)
        : failed(run.t('run.crashed', { reason: messageOf(error) })),
    ),
  );
  // The error can come from any process of the run, so only its text still has the code.
  if (end.outcome === 'failed' && /\bENOSPC\b/.test(end.detail ?? '')) end.text = t('run.diskFull');
  clearTimeout(timer);
  cleanup();
  finishRun(run, end);
  const result = foldWhitespace(end.text).slice(0, 140);
  console.log(
    `[orchestrator-create] DONE runId=${runId} op=${op} isError=${end.isError} result=${result}`,
  );
}

function describeAbort({ signal, hasBegunInstall, t }: OrchestratorRun): RunEnd {
  const state = t(hasBegunInstall ? 'run.maybeInstalled' : 'run.nothingInstalled');
  if (signal.reason !== timeLimitReason) {
    return { outcome: 'stopped', isError: true, text: t('run.stopped', { state }) };
  }
  const text = t('run.timedOut', { state });
  return { outcome: 'timed-out', isError: true, text, detail: timeLimitReason };
}

function finishRun(run: OrchestratorRun, { outcome, isError, text, cause, detail }: RunEnd): void {
  const { server, runId, appId, installedAppId } = run;
  // The page shows `resultText` only when nothing else was said. A question has been asked already.
  const hasDetails = detail && !cause && outcome !== 'timed-out' && detail !== text;
  if (hasDetails) run.timeline.showWithDetails(text, detail, true);
  else if (isError || outcome === 'delivered') run.say(`${isError ? '⚠️' : '✓'} ${text}`);
  // The agent may have claimed otherwise.
  else if (outcome === 'unchanged') run.say(text);
  const isInstalled = run.hasBegunInstall && server.installedApps.getInstalledAppReference(appId);
  const resultText = cause ? `${cause} ${text}` : text;
  const isContentRefused = isError && run.isContentRefused;
  const result: RunResult = {
    isError,
    resultText,
    outcome,
    ...(isContentRefused && { isContentRefused }),
  };
  run.emit('cli_done', {
    ...result,
    ...(isInstalled && { installedAppId }),
    ...(isError && { message: resultText }),
  });
  if (outcome === 'stopped') {
    server.runStore.upsertRun(runId, { status: 'aborted', terminalReason: `${run.signal.reason}` });
  }
  if (detail) {
    const code = `orchestrator_${outcome.replace('-', '_')}`;
    const diagnostic = [detail, ...walkTree(run.cwd)].join('\n');
    uploadAuthoringDiagnostic(server.config, { appId, code, message: text, diagnostic });
  }
}
