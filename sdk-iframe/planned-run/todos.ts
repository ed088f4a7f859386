// Keeps the todos of the approved plan in step with the run. Without a plan, nothing happens.
import { TODO_REPORTS, type TodoSummary } from '../../contracts/authoring/plan.ts';
import { isOneOf, isRecord } from '../../contracts/records.ts';
import type { AuthoringPlanStore } from '../plans/plan-store.ts';
import type { Send } from '../runs/reporting.ts';

interface Verification {
  eventType: string;
  stage: string;
  note: string;
  evidenceRef: string | null;
  /** Tested against a todo's title and note. */
  matcher: RegExp;
}

export const VERIFIED_BY_EVIDENCE: Verification = {
  eventType: 'todo_evidence_verified',
  stage: 'platform_verifier',
  note: 'runtime evidence + CapabilityPlan gate passed',
  evidenceRef: null,
  matcher: /验证|验收|evidence|probe|snapshot|interact/i,
};

export const VERIFIED_BY_PROMOTION: Verification = {
  eventType: 'todo_platform_verified',
  stage: 'create_branch_promote_refork_complete',
  note: 'create branch promoted to main and branch refork completed',
  evidenceRef: 'create_branch_promote:passed',
  matcher: /promote|refork|merge|main|branch|分支|主应用|平台动作|发布|合并/i,
};

export class PlanTodos {
  modelTodoUpdateSeen = false;
  readonly #plans: AuthoringPlanStore;
  readonly #planId: string | undefined;
  readonly #runId: string;
  readonly #send: Send;

  constructor(plans: AuthoringPlanStore, planId: string | undefined, runId: string, send: Send) {
    this.#plans = plans;
    this.#planId = planId;
    this.#runId = runId;
    this.#send = send;
  }

  get summary(): TodoSummary | null {
    return this.#planId ? this.#plans.todoSummary(this.#planId) : null;
  }

  /** The todo tool runs in another process and only validates; its call is applied here. */
  applyModelTodoUpdate(rawInput: unknown): void {
    if (!this.#planId) return;
    const input = readUpdate(rawInput);
    const text = (field: string) => (typeof input[field] === 'string' ? input[field].trim() : '');
    const [todoId, status] = [text('todoId'), text('status')];
    if (!todoId || !isOneOf(TODO_REPORTS, status)) {
      const rejection = { planId: this.#planId, reason: 'invalid_todo_update', input };
      this.#send('todo_event', { type: 'todo_model_update_rejected', ...rejection });
      return;
    }
    this.modelTodoUpdateSeen = true;
    const source = 'model_tool';
    this.#plans.updateTodo(this.#planId, todoId, status, {
      runId: this.#runId,
      source,
      note: text('note').slice(0, 1000) || null,
      evidenceRef: text('evidenceRef').slice(0, 500) || null,
    });
    this.#report('todo_model_update', { todoId, status, source });
  }

  /** The todos belong to the model, so by default a stage is only reported. */
  advancePlanTodo(stage: string): void {
    if (!this.#planId) return;
    const mayAdvance = process.env.KIVOSTRELL_AUTHORING_ALLOW_PLATFORM_TODO_ADVANCE === '1';
    if (mayAdvance) {
      const data = { runId: this.#runId, source: 'platform_fallback' };
      this.#plans.completeInProgressTodo(this.#planId, { ...data, stage });
      this.#plans.startNextTodo(this.#planId, { ...data, stage: `${stage}:next` });
    }
    this.#report(mayAdvance ? 'todo_advanced' : 'todo_stage', { stage });
  }

  blockPlanTodo(reason: string, stage = 'execution'): void {
    if (!this.#planId) return;
    this.#plans.updateTodo(this.#planId, null, 'blocked', { runId: this.#runId, stage, reason });
    this.#report('todo_blocked', { stage, reason });
  }

  completeEvidenceVerifiedTodos(verification: Verification): void {
    if (!this.#planId) return;
    const { eventType, stage, note, evidenceRef, matcher } = verification;
    const completedTodoIds = (this.summary?.todos ?? [])
      .filter(({ status }) => status !== 'completed' && status !== 'blocked')
      .filter((todo) => matcher.test(`${todo.title} ${todo.note ?? ''}`))
      .map(({ id }) => id);
    const data = { runId: this.#runId, source: 'platform_verifier', stage, note, evidenceRef };
    for (const id of completedTodoIds) this.#plans.updateTodo(this.#planId, id, 'completed', data);
    if (completedTodoIds.length === 0) return;
    this.#report(eventType, { stage, completedTodoIds, evidenceRef });
  }

  #report(type: string, facts: object): void {
    this.#send('todo_event', { type, planId: this.#planId, ...facts, todoSummary: this.summary });
  }
}

function readUpdate(input: unknown): Record<string, unknown> {
  try {
    const value: unknown = typeof input === 'string' ? JSON.parse(input) : input;
    return isRecord(value) ? value : {};
  } catch {
    return { todoId: '', status: '' };
  }
}
