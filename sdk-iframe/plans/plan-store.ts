// Plans on disk: one file each, and two append-only logs of their history. Every operation is
// synchronous, so a binding check and the use of its token cannot be interleaved with another run's.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import { appendJsonLine } from '@kivostrell/node-kit/json-lines';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import type {
  AuthoringPlan,
  AuthoringPlanTodo,
  PlannerPayload,
  TodoStatus,
  TodoSummary,
} from '../../contracts/authoring/plan.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { createDraftAuthoringPlan, type DraftInput, isPlanImmutable } from './draft-plan.ts';

type Details = Record<string, unknown>;

/** What an execution run presents. An absent branch base counts as null. */
export type ExecutionBinding = Partial<
  Record<
    'token' | 'appId' | 'op' | 'sessionId' | 'runId' | 'branchBaseAt',
    string | null | undefined
  >
>;

type BindingResult =
  | { ok: true; plan: AuthoringPlan; blockers: string[] }
  | { ok: false; plan: AuthoringPlan | null; blockers: string[] };

const now = () => new Date().toISOString();

/** An operation on an unknown plan returns null and writes nothing. */
export class AuthoringPlanStore {
  readonly root: string;

  constructor({ root }: { root: string }) {
    this.root = root;
  }

  planPath(planId: string): string | null {
    return this.#path('plans', planId, '.json');
  }

  eventsPath(planId: string): string | null {
    return this.#path('plan-events', planId, '.jsonl');
  }

  todoEventsPath(planId: string): string | null {
    return this.#path('todo-events', planId, '.jsonl');
  }

  readPlan(planId: string): AuthoringPlan | null {
    const plan = readJsonObject<AuthoringPlan>(this.planPath(planId) ?? undefined);
    return plan && Array.isArray(plan.todos) ? plan : null;
  }

  writePlan(plan: AuthoringPlan): AuthoringPlan | null {
    const path = this.planPath(plan.planId);
    if (!path) return null;
    const written = { ...plan, updatedAt: now() };
    replaceFileSync(path, `${JSON.stringify(written, null, 2)}\n`);
    return written;
  }

  appendPlanEvent(planId: string, type: string, data: Details = {}) {
    return appendEvent(this.eventsPath(planId), planId, type, data);
  }

  appendTodoEvent(planId: string, type: string, data: Details = {}) {
    return appendEvent(this.todoEventsPath(planId), planId, type, data);
  }

  createDraft(input: DraftInput): AuthoringPlan | null {
    const draft = createDraftAuthoringPlan(input);
    const { runId, appId, op, sessionId, branchBaseAt, revision, planner } = draft;
    const details = { runId, appId, op, sessionId, branchBaseAt, revision, planner };
    return this.#commit(draft, 'draft', details);
  }

  /** Returns an approved, executing or completed plan unchanged. */
  revise(
    planId: string,
    feedback = '',
    plannerPayload?: PlannerPayload,
    locale?: Locale,
  ): AuthoringPlan | null {
    const plan = this.readPlan(planId);
    if (!plan) return null;
    const { status, revision = 1, summary, steps, capabilityPlan } = plan;
    if (isPlanImmutable(plan)) {
      const reason = 'approved_plan_immutable';
      this.appendPlanEvent(planId, 'revision_rejected', { feedback, reason, status });
      return plan;
    }
    this.appendPlanEvent(planId, 'feedback', { feedback });
    const draft = createDraftAuthoringPlan({
      ...plan,
      prompt: plan.prompt || summary,
      revision: revision + 1,
      feedback,
      plannerPayload,
      locale,
    });
    const replaced = { revision, summary, steps, capabilityPlan, feedback, replacedAt: now() };
    const revised = { ...draft, revisionHistory: [...plan.revisionHistory, replaced] };
    return this.#commit(revised, 'revision', { revision: draft.revision, feedback });
  }

  /** Safe to repeat: a revision gets one token, and a used token stays used. */
  approve(planId: string): AuthoringPlan | null {
    const plan = this.readPlan(planId);
    if (!plan) return null;
    const { status, revision, executionTokenUsedAt = null } = plan;
    if (status === 'approved' || status === 'executing' || plan.executionToken) {
      return this.#commit(plan, 'approve', {
        revision,
        executionTokenIssued: false,
        existingStatus: status,
        tokenAlreadyUsed: executionTokenUsedAt !== null,
      });
    }
    const approval = { approvedAt: now(), executionToken: randomUUID(), executionTokenUsedAt };
    const approved = this.#commit({ ...plan, status: 'approved', ...approval }, 'approve', {
      revision,
      executionTokenIssued: true,
    });
    for (const todo of plan.todos) this.appendTodoEvent(planId, 'todo_created', { todo });
    return approved;
  }

  /** Only reads. Call `markExecutionStarted` before the next `await`, or one token starts two runs. */
  validateExecutionBinding(planId: string, binding: ExecutionBinding): BindingResult {
    const plan = this.readPlan(planId);
    if (!plan) return { ok: false, plan, blockers: ['approved_plan_not_found'] };
    const differ = (given: unknown, stored: unknown) => given && stored && given !== stored;
    const failures = {
      required: plan.status !== 'approved',
      token_mismatch: !binding.token || binding.token !== plan.executionToken,
      token_already_used: plan.executionTokenUsedAt,
      app_mismatch: differ(binding.appId, plan.appId),
      op_mismatch: differ(binding.op, plan.op),
      session_mismatch: differ(binding.sessionId, plan.sessionId),
      run_mismatch: differ(binding.runId, plan.runLineage.executionRunId),
      branch_base_mismatch: (binding.branchBaseAt ?? null) !== plan.branchBaseAt,
    };
    const blockers = Object.entries(failures).flatMap(([code, hasFailed]) =>
      hasFailed ? `approved_plan_${code}` : [],
    );
    return blockers.length === 0 ? { ok: true, plan, blockers } : { ok: false, plan, blockers };
  }

  /** Uses up the token. */
  markExecutionStarted(planId: string, runId: string | null = null): AuthoringPlan | null {
    const plan = this.readPlan(planId);
    if (!plan) return null;
    const executionRunId = runId || plan.runLineage.executionRunId || plan.runId;
    const runLineage = { ...plan.runLineage, executionRunId };
    return this.#commit(
      { ...plan, status: 'executing', executionTokenUsedAt: now(), runLineage },
      'execution_started',
      { runId, revision: plan.revision },
    );
  }

  markExecutionCompleted(planId: string, data: Details = {}): AuthoringPlan | null {
    const plan = this.readPlan(planId);
    if (!plan) return null;
    const completion = { ...plan.completion, ...data };
    return this.#commit(
      { ...plan, status: 'completed', completedAt: plan.completedAt ?? now(), completion },
      'execution_completed',
      { revision: plan.revision, ...data },
    );
  }

  /** Allowed in every status. */
  reject(planId: string, reason = ''): AuthoringPlan | null {
    const plan = this.readPlan(planId);
    const rejection = { status: 'rejected', rejectedAt: now(), rejectReason: reason } as const;
    return plan && this.#commit({ ...plan, ...rejection }, 'reject', { reason });
  }

  resume(planId: string, runId: string | null = null): AuthoringPlan | null {
    const plan = this.readPlan(planId);
    if (plan) this.appendPlanEvent(planId, 'resume', { runId });
    return plan;
  }

  /** Without an id, updates the todo in progress, else the first pending one. */
  updateTodo(
    planId: string,
    todoId: string | null | undefined,
    status: TodoStatus,
    data: Details = {},
  ): AuthoringPlan | null {
    const plan = this.readPlan(planId);
    if (!plan) return null;
    const target = todoId
      ? plan.todos.find(({ id }) => id === todoId)
      : (firstTodo(plan, 'in_progress') ?? firstTodo(plan, 'pending'));
    if (!target) return plan;
    const updated = { ...target, ...timestampFor(target, status), status, ...data };
    const todos = plan.todos.map((todo): AuthoringPlanTodo => {
      if (todo === target) return updated;
      if (status !== 'in_progress' || todo.status !== 'in_progress') return todo;
      const blockedReason = 'new_in_progress_started_before_close';
      return { ...todo, status: 'blocked', blockedAt: now(), blockedReason };
    });
    const written = this.writePlan({ ...plan, todos });
    const type = status === 'in_progress' ? 'todo_started' : `todo_${status}`;
    this.appendTodoEvent(planId, type, { todo: updated, ...data });
    return written;
  }

  startNextTodo(planId: string, data?: Details): AuthoringPlan | null {
    return this.#moveFirstTodo(planId, 'pending', 'in_progress', data);
  }

  completeInProgressTodo(planId: string, data?: Details): AuthoringPlan | null {
    return this.#moveFirstTodo(planId, 'in_progress', 'completed', data);
  }

  completeAllTodos(planId: string, data?: Details): AuthoringPlan | null {
    let plan = this.readPlan(planId);
    for (const { id, status } of plan?.todos ?? []) {
      if (status !== 'completed') plan = this.updateTodo(planId, id, 'completed', data);
    }
    return plan;
  }

  todoSummary(planId: string): TodoSummary {
    const todos = this.readPlan(planId)?.todos ?? [];
    const counts: TodoSummary['counts'] = {};
    for (const { status } of todos) counts[status] = (counts[status] ?? 0) + 1;
    const inProgress = todos.filter(({ status }) => status === 'in_progress').map(({ id }) => id);
    const allComplete = counts.completed === todos.length;
    return { planId, total: todos.length, counts, inProgress, allComplete, todos };
  }

  #moveFirstTodo(planId: string, from: TodoStatus, to: TodoStatus, data?: Details) {
    const plan = this.readPlan(planId);
    const todo = plan && firstTodo(plan, from);
    return todo ? this.updateTodo(planId, todo.id, to, data) : plan;
  }

  #commit(plan: AuthoringPlan, eventType: string, details: Details): AuthoringPlan | null {
    const written = this.writePlan(plan);
    this.appendPlanEvent(plan.planId, eventType, details);
    return written;
  }

  #path(folder: string, planId: string, extension: string): string | null {
    return isSafeId(planId) ? join(this.root, folder, planId + extension) : null;
  }
}

function appendEvent(path: string | null, planId: string, type: string, data: Details) {
  if (!path) return null;
  const record = { schemaVersion: 1, ts: now(), planId, type, ...data };
  appendJsonLine(path, record);
  return record;
}

const firstTodo = ({ todos }: AuthoringPlan, wanted: TodoStatus) =>
  todos.find(({ status }) => status === wanted);

function timestampFor({ startedAt }: AuthoringPlanTodo, status: TodoStatus): Details {
  if (status === 'pending') return {};
  return status === 'in_progress' ? { startedAt: startedAt ?? now() } : { [`${status}At`]: now() };
}
