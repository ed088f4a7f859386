// The plan that a user approves before a planned authoring run writes anything.

export type PlanOp = 'create' | 'edit';
type PlanStatus = 'draft' | 'approved' | 'executing' | 'completed' | 'rejected';
/** What the agent may report of a todo. */
export const TODO_REPORTS = ['in_progress', 'completed', 'blocked', 'revised'] as const;
export type TodoStatus = 'pending' | (typeof TODO_REPORTS)[number];

export const DEFAULT_EVIDENCE_CHECKS = ['runtime_probe', 'runtime_snapshot', 'sandbox_interact'];
export const PLAN_READ_TOOLS = ['Read', 'Glob', 'Grep', 'LS'];
export const MAX_PLAN_STEPS = 5;

/** What the app needs at run time, and which evidence its delivery must show. */
export interface CapabilityPlan {
  schemaVersion: 1;
  manifestCapabilities: string[];
  sharedLibs: string[];
  dependencies: string[];
  python: { required: boolean };
  daemon: { required: boolean };
  hostProcess: { required: boolean };
  evidenceChecks: string[];
}

/** A planner's answer. It comes from a model, so the plan store checks every field. */
export interface PlannerPayload {
  /** Set if the plan was derived from the request alone. */
  fallback?: { reason: string; source: 'prompt' };
  [field: string]: unknown;
}

export interface AuthoringPlanTodo {
  id: string;
  title: string;
  status: TodoStatus;
  startedAt: string | null;
  completedAt: string | null;
  blockedAt: string | null;
  /** The details of the latest updates. */
  [detail: string]: unknown;
}

interface ReplacedRevision {
  revision: number;
  summary: string;
  steps: string[];
  capabilityPlan: CapabilityPlan;
  /** The feedback that replaced it. */
  feedback: string;
  replacedAt: string;
}

// A type, not an interface, so that it fits the open records of run events.
export type AuthoringPlan = {
  schemaVersion: 1;
  planId: string;
  /** The run that asked for the plan. */
  runId: string;
  appId: string;
  op: PlanOp;
  sessionId: string | null;
  runLineage: { rootRunId: string; executionRunId: string | null };
  branchBaseAt: string | null;
  parentPlanId: string | null;
  planner: string;
  permissionMode: 'plan';
  toolAllowlist: string[];
  revision: number;
  status: PlanStatus;
  title: string;
  prompt: string;
  summary: string;
  /** The feedback that produced this revision. */
  feedback: string | null;
  steps: string[];
  risks: string[];
  capabilityPlan: CapabilityPlan;
  todos: AuthoringPlanTodo[];
  revisionHistory: ReplacedRevision[];
  createdAt: string;
  updatedAt: string;
  approvedAt?: string;
  /** Starts one execution run. */
  executionToken?: string;
  executionTokenUsedAt?: string | null;
  completedAt?: string;
  completion?: Record<string, unknown>;
  rejectedAt?: string;
  rejectReason?: string;
};

export interface TodoSummary {
  planId: string;
  total: number;
  counts: Partial<Record<TodoStatus, number>>;
  inProgress: string[];
  /** False for a plan without todos. */
  allComplete: boolean;
  todos: AuthoringPlanTodo[];
}
