// The course of an execution: prepare, the agent's prompt, delivery, repairs, completion.
import { statusTransition } from '../../contracts/authoring/delivery-ledger.ts';
import type { AuthoringPlan } from '../../contracts/authoring/plan.ts';
import { parseEventJsonl } from '../../contracts/authoring/workflow-events.ts';
import { writeStagingRunMeta } from '../delivery/install.ts';
import { formatSandboxStateCapsule } from '../evidence/state-capsule.ts';
import { failureFingerprintForState, failureKindForState } from '../gates/failures.ts';
import { register } from '../runs/run-registry.ts';
import { runAutoRepairLoop } from '../supervision/auto-repair.ts';
import { runHostPreflightPrepare } from '../supervision/preflight.ts';
import { AgentDriver } from './agent-driver.ts';
import { sessionContextOf } from './agent-messages.ts';
import { complete, type ExecutionParts, sendDone } from './completion.ts';
import { createEvidenceCollectors } from './evidence-collectors.ts';
import { Execution } from './execution.ts';
import { HostDelivery } from './host-delivery.ts';
import {
  createFirstPrompt,
  createFollowUpPrompt,
  createRepairPrompt,
  isRuntimeIssuePrompt,
} from './prompts.ts';
import type { PlannedRun } from './run.ts';
import { Supervisor } from './supervisor.ts';

/** Rejects when the run is aborted, or fails in a way that has no error event of its own. */
export async function execute(run: PlannedRun, plan: AuthoringPlan | null): Promise<void> {
  const execution = new Execution(run, plan);
  const { gates, todos } = execution;
  publish(execution);
  armDeadline(execution);
  await prepare(execution);

  const delivery = new HostDelivery(execution);
  const supervisor = new Supervisor(execution, delivery.controller);
  const agent = new AgentDriver(execution, supervisor);
  const evidence = createEvidenceCollectors(execution, delivery.controller);
  const parts = { execution, delivery, agent, evidence };
  void agent.reportRuntime();

  await runFirstPrompt(parts);
  const isAnswered = execution.isChoiceOnly || execution.mayStayUnchanged;
  if (isAnswered && !gates.isComplete && !execution.hasAuthoredEntry()) {
    return sendDone(execution, { chatOnly: true });
  }
  todos.advancePlanTodo('authoring');
  if (!gates.isComplete) {
    run.report('missing_gates', { missingGates: gates.missingGates });
    await delivery.runHostDeliveryForAuthoredChanges('after_agent_prompt');
    await repair(parts);
    supervisor.sendAuthoringStall('retryExhausted');
  }
  run.signal.throwIfAborted();
  todos.advancePlanTodo('delivery');
  await complete(parts);
}

/** Lets the routes reach the run's input and ledger, for as long as it lasts. */
function publish(execution: Execution): void {
  const { run, input, gates, plan } = execution;
  const { registry, ledgers } = run.server;
  const { appId, runId } = run.order;
  input.onConsume = ({ clientInputId }) =>
    clientInputId && run.send('live_input_consumed', { clientInputId });
  input.transformLiveInput = (text) => createFollowUpPrompt(execution, text).text;
  run.patchRecord({ planId: plan?.planId ?? null });
  run.atEnd(register(registry.activeInputStreams, runId, input));
  run.atEnd(register(registry.activeLedgers, runId, gates.ledger));
  run.atEnd(() => {
    input.close('finished');
    run.patchRecord({ providerProcessLive: false });
    // Without a closing line, the next server would take the run for an interrupted one.
    if (gates.ledger.status === 'aborted') return;
    const closing = statusTransition(gates.isComplete ? 'done' : 'failed', 'run_ended');
    ledgers.appendTransition(appId, runId, closing);
  });
}

function armDeadline(execution: Execution): void {
  const { run } = execution;
  const deadlineMs = run.server.config.runTimeoutMs;
  const reason = 'runDeadline';
  const timer = setTimeout(() => {
    const evidenceRef = execution.recordFailedEnd(reason);
    run.report('authoring_hard_stop', { reason, deadlineMs, evidenceRef });
    run.giveUp(run.t('run.deadline'), { reason, evidenceRef });
  }, deadlineMs);
  run.atEnd(() => clearTimeout(timer));
}

async function prepare(execution: Execution): Promise<void> {
  const { run, gates, existingApp, sourceRefs } = execution;
  const { server, order, installedAppId, signal, send } = run;
  const { appId, runId, cwd: dir } = order;
  writeStagingRunMeta({ server, runId, appId, installedAppId }, order.supersedesAppId);
  const { unfinishedWork } = await runHostPreflightPrepare({
    server,
    appId,
    runId,
    dir,
    existingApp,
    sourceRefs,
    signal,
    locale: order.locale,
    send,
    ledger: gates.ledger,
    recordFailure: gates.recordFailure,
    onEvent({ stdout }) {
      for (const event of parseEventJsonl(stdout)) gates.forwardKivostrellEvent(event);
    },
    onExistingAppRecovered: () => run.patchRecord({ op: 'update' }),
  });
  signal.throwIfAborted();
  execution.noteUnfinishedWork(unfinishedWork);
  if (unfinishedWork) {
    const isKept = unfinishedWork.action === 'kept';
    const text = `${run.t(isKept ? 'run.workKept' : 'run.workReplaced')}\n`;
    send('cli_text', { text, isStep: true });
  }
  // A new app has no earlier conversation that would be of use.
  if (!execution.existingApp) return;
  execution.sessionId = server.sessions.readSdkSessionIdWithResumeBudget(
    appId,
    { runtimeMode: 'sdk', ...sessionContextOf(run) },
    { markUsed: true, context: 'prepared-workspace-generation' },
  );
}

async function runFirstPrompt({ execution, agent, evidence }: ExecutionParts): Promise<void> {
  const isEdit = execution.existingApp && !execution.isChoiceOnly;
  const [debugEvidence, problem] = await Promise.all([
    isEdit ? evidence.collectRuntimeDebugEvidence('repair-runtime', 0) : null,
    isEdit && isRuntimeIssuePrompt(execution.goal) ? evidence.collectReportedProblem() : null,
  ]);
  const sandboxStateCapsule = problem ? formatSandboxStateCapsule(problem) : undefined;
  const prompt = createFirstPrompt(execution, { debugEvidence, sandboxStateCapsule });
  await agent.runSdkPrompt(prompt, 'initial');
}

async function repair({ execution, agent, delivery, evidence }: ExecutionParts): Promise<void> {
  const { run, gates } = execution;
  const { platformText } = createRepairPrompt(execution, {});
  await runAutoRepairLoop({
    appId: run.order.appId,
    runId: run.order.runId,
    installedAppReference: execution.installedApp,
    existingApp: execution.existingApp,
    hasMissingGates: () => !gates.isComplete,
    getMissingGates: () => gates.missingGates,
    isAborted: () => run.signal.aborted,
    getFailureKind: (missing) => failureKindForState(gates.ledger, missing),
    getFailureFingerprint: (missing) =>
      failureFingerprintForState(gates.ledger, missing, gates.failures),
    getLatestFailure: () => gates.failures.at(-1),
    getRecentFailures: () => gates.failures,
    getLastSdkError: () => execution.lastSdkError,
    collectRuntimeDebugEvidence: evidence.collectRuntimeDebugEvidence,
    collectSandboxEvidence: () => evidence.collectSandboxEvidence(),
    formatSandboxStateCapsule,
    createRepairPrompt: (input) => createRepairPrompt(execution, input).text,
    runSdkPrompt: (text, label) =>
      agent.runSdkPrompt({ text, platformText }, label, { isRepair: true }),
    afterRepairAttempt({ attempt }) {
      const reason = `after_auto_repair_${attempt}`;
      gates.reconcileLedgerFromWorkspaceEvents(reason);
      return delivery.runHostDeliveryForAuthoredChanges(reason);
    },
    sendPreviewIfReady: delivery.sendPreviewCandidate,
    send: run.send,
    uploadDiagnostic: execution.uploadDiagnostic,
  });
}
