// What a run still demands once its eight gates have passed, before it may say "done".
import { join } from 'node:path';
import { acceptFindings } from '../../contracts/self-test/accepted-findings.ts';
import { buildQuestion } from '../../contracts/self-test/texts.ts';
import { sealAuthoringRunState } from '../delivery/promotion.ts';
import { validateCapabilityPlan } from '../evidence/capability-gate.ts';
import { runFinalRuntimeEvidenceGate } from '../evidence/final-gate.ts';
import type { SandboxObservation } from '../evidence/sandbox-observer.ts';
import { formatSandboxStateCapsule } from '../evidence/state-capsule.ts';
import { stableJson } from '../gates/failures.ts';
import type { VisualRuntimeEvidence } from '../self-test/debug-sandbox-gates.ts';
import { fingerprintAppFiles } from '../supervision/authored-files.ts';
import type { AgentDriver } from './agent-driver.ts';
import type { EvidenceCollectors } from './evidence-collectors.ts';
import type { Execution } from './execution.ts';
import type { HostDelivery } from './host-delivery.ts';
import { Promotion } from './promotion.ts';
import { buildAuthoringContinuitySummary, createRepairPrompt } from './prompts.ts';
import { VERIFIED_BY_EVIDENCE } from './todos.ts';

export interface ExecutionParts {
  execution: Execution;
  agent: AgentDriver;
  delivery: HostDelivery;
  evidence: EvidenceCollectors;
}

type FinalGateResult = Awaited<ReturnType<typeof runFinalGate>>;

/** One evaluation, and one after each of two repairs. */
const MAX_EVALUATIONS = 3;
/** Traces are not required: an app that uses no files, programs or network leaves none. */
const CRITICAL_EVIDENCE = ['visual_runtime_evidence', 'feedback_logs'];

export async function complete(parts: ExecutionParts): Promise<void> {
  const { execution, delivery } = parts;
  const { run, plan, todos } = execution;
  const { server, order } = run;
  console.log(`[chat] delivery ledger reached all hard gates ${run.ids}`);
  execution.input.close('delivery-gates-complete');
  await delivery.controller.getInFlight();
  if (!(await delivery.deliverLateFollowUp())) {
    run.signal.throwIfAborted();
    const reason = 'follow_up_delivery_failed';
    const evidenceRef = execution.recordFailedEnd(reason);
    return run.fail(run.t('run.followUpFailed'), {
      reason,
      detail: execution.lastSdkError,
      evidenceRef,
    });
  }
  delivery.sendPreviewCandidate();

  const installed = server.installedApps.verifyInstalledInCurrentClient(order.appId);
  if (!installed.ok) {
    const reason = 'current_client_install_missing';
    return run.fail(run.t('run.installMissing'), { reason, detail: installed.error });
  }
  const promotion = new Promotion(execution, installed.ref);
  await promotion.promoteCreateBranch('delivery_gates_passed');

  const runtimeEvidence = await runFinalGate(parts, promotion);
  run.signal.throwIfAborted();
  if (!runtimeEvidence.ok) {
    const { message = '', blockers, missingCriticalEvidence } = runtimeEvidence;
    const terminalReason = 'final_runtime_evidence_failed';
    const evidenceRef = execution.recordFailedEnd(terminalReason, { runtimeEvidence });
    run.fail(message, { blockers, missingCriticalEvidence, evidenceRef });
    return run.patchRecord({ terminalReason });
  }
  const capabilityResult = checkCapabilityPlan(execution, promotion, runtimeEvidence);
  const evidence = { runtimeEvidence, capabilityResult };
  if (!capabilityResult.ok) {
    const { blockers } = capabilityResult;
    const reason = 'capability_plan_failed';
    const evidenceRef = execution.recordFailedEnd(reason, evidence);
    const listed = blockers.slice(0, 3).join(run.t('run.separator'));
    const message = run.t('run.capabilityMismatch', { blockers: listed });
    return run.fail(message, { reason, blockers, evidenceRef });
  }
  await promotion.promoteCreateBranch('runtime_capability_gates_passed', evidence);
  todos.completeEvidenceVerifiedTodos(VERIFIED_BY_EVIDENCE);

  const { appId, appDir: installedDir } = promotion.target;
  const evidenceRef = execution.writeCapsule({ status: 'passed', installedDir, ...evidence });
  run.send('evidence_event', { type: 'evidence_capsule', status: 'passed', evidenceRef });
  run.patchRecord({ evidenceRef, targetAppId: appId });
  if (plan) {
    const { modelTodoUpdateSeen } = todos;
    const completion = { runId: order.runId, appId, evidenceRef, modelTodoUpdateSeen };
    server.plans.markExecutionCompleted(plan.planId, completion);
  }
  const { visualEvidence, asked } = runtimeEvidence;
  const container = join(server.config.appDataRoot, appId);
  await acceptFindings(container, visualEvidence?.questions.open, asked);
  const authoringSummary = buildAuthoringContinuitySummary(execution);
  server.sessions.updateSdkSessionMeta(appId, { installedAppId: appId, authoringSummary });
  await sealAuthoringRunState(appId, order.runId, execution.existingApp ? 'update' : 'create');
  sendDone(execution, { appId, evidenceRef });
}

/** First names the user's inputs that the agent never took, so that a client can send them again. */
export function sendDone({ run, input }: Execution, data: object): void {
  input.close('done');
  for (const { clientInputId = null } of input.droppedInputs) {
    run.send('live_input_dropped', { clientInputId, reason: 'stream_closed' });
  }
  run.send('done', { ok: true, ...data });
}

function runFinalGate(
  { execution, agent, delivery, evidence }: ExecutionParts,
  promotion: Promotion,
) {
  const { run, gates } = execution;
  const earlierFailures = gates.failures.length;
  return runFinalRuntimeEvidenceGate<VisualRuntimeEvidence, SandboxObservation>({
    appId: run.order.appId,
    runId: run.order.runId,
    locale: run.order.locale,
    maxAttempts: MAX_EVALUATIONS,
    collectVisualRuntimeEvidence: evidence.collectVisualRuntimeEvidence,
    collectSandboxEvidence: (_reason, _attempt, visual) => evidence.collectSandboxEvidence(visual),
    criticalSandboxEvidenceMissing: ({ evidenceMissing }) =>
      evidenceMissing.filter((name) => CRITICAL_EVIDENCE.includes(name)),
    canRepair: () => !run.signal.aborted,
    send: run.send,
    recordFailure: gates.recordFailure,
    uploadDiagnostic: execution.uploadDiagnostic,
    async onRepair({ attempt, blockers, missingCriticalEvidence, questions, ...evidences }) {
      const { visualEvidence, sandboxEvidence } = evidences;
      const filesBefore = fingerprintAppFiles(run.order.cwd);
      const label = `final_runtime_evidence_repair_${attempt}`;
      const failureKind = 'repair-runtime';
      const prompt = createRepairPrompt(execution, {
        existingAppOverride: true,
        finalRuntimeEvidenceRepair: true,
        failureKind,
        // If the last repair could not be delivered, only these say why its blockers are still there.
        failureEvents: gates.failures.slice(earlierFailures),
        failureFingerprint: stableJson({
          stage: 'final_runtime_evidence',
          attempt,
          blockers: blockers.slice(0, 8),
          missingCriticalEvidence,
        }),
        question: buildQuestion(questions, run.order.locale),
        lastError: [...blockers, ...missingCriticalEvidence].join(' | '),
        debugEvidence: await evidence.collectRuntimeDebugEvidence(failureKind, attempt),
        sandboxStateCapsule: formatSandboxStateCapsule(sandboxEvidence),
      });
      const hasProblem = blockers.length + missingCriticalEvidence.length > 0;
      const isOptional = !hasProblem && !visualEvidence?.questions.misses.length;
      await agent
        .runSdkPrompt(prompt, label, { isRepair: true, allowAfterFinalGates: true })
        .catch((error) => {
          // The app works without an answer as well.
          if (run.signal.aborted || !isOptional) throw error;
        });

      if (fingerprintAppFiles(run.order.cwd) === filesBefore) return false;
      const { controller } = delivery;
      const previousInstall = controller.getInstalledAt();
      const isDelivered = await controller.runHostDeliver(label);
      run.signal.throwIfAborted();
      // A delivery that fails at its last gate has replaced the branch copy too.
      if (controller.getInstalledAt() !== previousInstall) promotion.noteRedeploy();
      if (!isDelivered) {
        const hostDeliverAttempts = controller.getAttempts();
        run.report('final_runtime_repair_redeploy_skipped', { attempt, hostDeliverAttempts });
      }
      return true;
    },
  });
}

function checkCapabilityPlan(
  { run, plan }: Execution,
  { target }: Promotion,
  { visualEvidence, sandboxEvidence }: FinalGateResult,
) {
  const result = validateCapabilityPlan({
    plan,
    installedDir: target.appDir,
    runtimeEvidence: {
      runtimeProbe: { ok: true },
      gates: { runtime_probe: 'passed' },
      snapshot: visualEvidence ?? sandboxEvidence,
      visualEvidence,
      sandboxEvidence,
      interaction: visualEvidence?.interaction ?? null,
    },
  });
  const type = result.ok ? 'capability_plan_passed' : 'capability_plan_failed';
  run.send('capability_plan_event', { type, checks: result.checks });
  return result;
}
