// Drafts or revises a plan, and ends with it waiting for approval. Nothing of the app is written.
import type { AuthoringPlan, PlannerPayload } from '../../contracts/authoring/plan.ts';
import type { RunEventPayloads } from '../../contracts/authoring/run-events.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { PlannerStreamChunk } from '../planner/plan-query.ts';
import { runAuthoringPlanOnlyPlanner } from '../planner/planner.ts';
import { isPlanImmutable } from '../plans/draft-plan.ts';
import type { ServerContext } from '../server/context.ts';
import type { PlannedOrder, PlannedRun } from './run.ts';
import { createPlannedRunTranslator } from './texts.ts';

type PlanningJob = Pick<AuthoringPlan, 'op' | 'prompt' | 'branchBaseAt'> & {
  appId: string;
  feedback?: string;
  previousPlan?: AuthoringPlan;
};

/** What stays forbidden until a plan is approved. */
const blockedActions = ['prepare', 'scaffold', 'write', 'deliver', 'install', 'merge'];
const readOnly = { readOnly: true, blockedActions };
const waiting = 'waiting_plan_approval';

const streamIntervalMs = 120;
const throttledTextLength = 4000;

/** Why the plan that a request names cannot be revised or executed, if so. */
export function findPlanRefusal(
  { plans, installedApps }: ServerContext,
  { task, appId, existingApp, locale }: PlannedOrder,
): RunEventPayloads['error'] | undefined {
  const t = createPlannedRunTranslator(locale);
  if (task.kind === 'revise') {
    const plan = plans.readPlan(task.planId);
    if (!plan) return { message: t('run.planNotFound'), reason: 'plan_not_found' };
    if (!isPlanImmutable(plan)) return undefined;
    return { message: t('run.planImmutable'), reason: 'approved_plan_immutable' };
  }
  if (task.kind !== 'execute') return undefined;
  const { ok, blockers } = plans.validateExecutionBinding(task.planId, {
    token: task.token,
    appId,
    op: existingApp ? 'edit' : 'create',
    branchBaseAt: installedApps.readInstalledBranchBaseAt(appId),
  });
  if (ok) return undefined;
  // A used token also causes most other blockers, and explains them.
  const reason = blockers.find((name) => name.endsWith('already_used')) ?? blockers[0];
  return { message: t('run.planNotExecutable'), reason, blockers };
}

export async function draftPlan(run: PlannedRun): Promise<void> {
  const { plans, installedApps } = run.server;
  const { runId, appId, prompt, locale } = run.order;
  const branchBaseAt = installedApps.readInstalledBranchBaseAt(appId);
  const job = { op: 'create', prompt, appId, branchBaseAt } as const;
  const plannerPayload = await askPlanner(run, job);
  run.signal.throwIfAborted();
  if (!plannerPayload) return;
  const plan = plans.createDraft({ ...job, runId, plannerPayload, locale });
  if (!plan) throw new Error('PLAN_NOT_STORED: the plan has no usable id');
  run.send('plan_event', { type: 'draft', plan, ...readOnly });
  finishPlanWaitingRun(run, plan);
}

export async function revisePlan(
  run: PlannedRun,
  { planId, feedback }: { planId: string; feedback: string },
): Promise<void> {
  const { server, order } = run;
  const failRevision = () =>
    run.fail(run.t('run.planRevisionFailed'), { reason: 'plan_revision_failed' });
  const previousPlan = server.plans.readPlan(planId);
  if (!previousPlan) return failRevision();
  const { op } = previousPlan;
  const appId = previousPlan.appId || order.appId;
  const revising = { previousPlanId: planId, ...readOnly };
  run.send('plan_event', {
    type: 'draft_stream',
    op,
    stage: 'authoring-plan-feedback',
    text: run.t('run.planRevising'),
    ...revising,
  });
  const payload = await askPlanner(run, {
    op,
    appId,
    feedback,
    previousPlan,
    prompt: previousPlan.prompt || previousPlan.summary || order.prompt,
    branchBaseAt:
      previousPlan.branchBaseAt ?? server.installedApps.readInstalledBranchBaseAt(order.appId),
  });
  run.signal.throwIfAborted();
  if (!payload) return;

  const plan = server.plans.revise(planId, feedback, payload, order.locale);
  if (!plan) return failRevision();
  // The user may have approved it while the planner ran.
  if (isPlanImmutable(plan)) {
    return run.fail(run.t('run.planImmutable'), { reason: 'approved_plan_immutable' });
  }
  run.patchRecord({ op: runOpOf(op), appId, draftAppId: appId });
  run.send('plan_event', { type: 'revision', appId, plan, ...revising });
  finishPlanWaitingRun(run, plan);
}

/** A failure ends the run, and gives no payload. */
async function askPlanner(run: PlannedRun, job: PlanningJob): Promise<PlannerPayload | undefined> {
  const { route, cwd, runId, locale } = run.order;
  try {
    return await runAuthoringPlanOnlyPlanner(run.server, {
      ...job,
      route,
      cwd,
      runId,
      locale,
      abortController: run.abortController,
      onStream: sendPlanStream(run, job.op),
    });
  } catch (error) {
    run.signal.throwIfAborted();
    failPlanGeneration(run, messageOf(error), runOpOf(job.op));
    return undefined;
  }
}

function sendPlanStream(run: PlannedRun, op: AuthoringPlan['op']) {
  let lastSentAt = 0;
  let fullText = '';
  return (chunk: PlannerStreamChunk): void => {
    if (chunk.type === 'delta') {
      fullText = chunk.text;
      const isTooSoon = Date.now() - lastSentAt < streamIntervalMs;
      if (isTooSoon && fullText.length < throttledTextLength) return;
    }
    lastSentAt = Date.now();
    const isReasoning = chunk.type === 'status' && chunk.subtype === 'reasoning';
    run.send('plan_event', {
      type: 'draft_stream',
      op,
      stage: chunk.attemptLabel,
      ...(chunk.type === 'status'
        ? { subtype: chunk.subtype, delta: '' }
        : { delta: chunk.delta.slice(-800) }),
      text: (fullText || (isReasoning ? run.t('run.plannerReasoning') : '')).slice(-6000),
      ...readOnly,
    });
  };
}

function failPlanGeneration(run: PlannedRun, cause: string, op: 'create' | 'update'): void {
  const reason = 'plan_generation_failed';
  const message =
    cause === 'planner_query_timeout'
      ? run.t('run.planTimedOut')
      : run.t('run.planFailed', { reason: cause });
  run.send('plan_event', { type: 'failed', op, stage: 'plan_only', reason: cause, blockedActions });
  run.fail(message, { reason, recoverable: true, blockedActions });
  run.patchRecord({ op, planId: null, recoverableReason: reason });
}

function finishPlanWaitingRun(run: PlannedRun, { planId, branchBaseAt }: AuthoringPlan): void {
  run.patchRecord({ branchBaseAt: branchBaseAt ?? undefined });
  run.send('plan_waiting', { ok: true, planId, status: waiting });
  run.send('done', { ok: true, planOnly: true, planId, status: waiting });
}

const runOpOf = (op: AuthoringPlan['op']) => (op === 'edit' ? 'update' : 'create');
