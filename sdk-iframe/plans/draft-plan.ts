// Turns a planner's answer into a draft plan.
import { randomUUID } from 'node:crypto';
import {
  type AuthoringPlan,
  type CapabilityPlan,
  DEFAULT_EVIDENCE_CHECKS,
  MAX_PLAN_STEPS,
  PLAN_READ_TOOLS,
  type PlannerPayload,
} from '../../contracts/authoring/plan.ts';
import { getCapabilityTier } from '../../contracts/capabilities/tiers.ts';
import { isRecord } from '../../contracts/records.ts';
import { SHARED_LIBRARY_REGISTRY } from '../../contracts/shared-libs/registry.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

type OptionalFields = Pick<
  AuthoringPlan,
  | 'planId'
  | 'revision'
  | 'feedback'
  | 'sessionId'
  | 'runLineage'
  | 'branchBaseAt'
  | 'parentPlanId'
  | 'planner'
>;

export type DraftInput = Pick<AuthoringPlan, 'runId' | 'appId' | 'op' | 'prompt'> & {
  [Field in keyof OptionalFields]?: OptionalFields[Field] | undefined;
} & { plannerPayload?: PlannerPayload | undefined; locale?: Locale | undefined };

/** For a plan in which the model gave none. */
const defaultTexts = {
  en: {
    titles: { edit: 'Plan for editing the app', create: 'Plan for creating the app' },
    summary: 'The model has made a plan.',
  },
  zh: {
    titles: { edit: '编辑应用执行方案', create: '创建应用执行方案' },
    summary: '模型已生成执行方案。',
  },
};

const itemTextKeys = ['title', 'text', 'description', 'summary', 'name', 'step', 'risk'];

/** Writes nothing. Throws `planner_steps_required` if the payload has no step. */
export function createDraftAuthoringPlan(input: DraftInput): AuthoringPlan {
  const { runId, appId, op, plannerPayload: payload = {}, locale = 'zh' } = input;
  const defaults = defaultTexts[locale];
  const steps = itemTexts(payload.steps).slice(0, MAX_PLAN_STEPS);
  if (steps.length === 0) throw new Error('planner_steps_required');
  const prompt = input.prompt.trim();
  const now = new Date().toISOString();
  return {
    schemaVersion: 1,
    planId: input.planId ?? randomUUID(),
    runId,
    appId,
    op,
    sessionId: input.sessionId ?? null,
    runLineage: input.runLineage ?? { rootRunId: runId, executionRunId: null },
    branchBaseAt: input.branchBaseAt ?? null,
    parentPlanId: input.parentPlanId ?? null,
    planner: input.planner ?? 'claude-code-sdk/permissionMode=plan',
    permissionMode: 'plan',
    toolAllowlist: [...PLAN_READ_TOOLS],
    revision: input.revision ?? 1,
    status: 'draft',
    title: (itemText(payload.title) || defaults.titles[op]).slice(0, 120),
    prompt,
    summary: (itemText(payload.summary) || prompt || defaults.summary).slice(0, 500),
    feedback: input.feedback ?? null,
    steps,
    risks: itemTexts(payload.risks).slice(0, 8),
    capabilityPlan: normalizeCapabilityPlan(payload.capabilityPlan || payload.capability_plan),
    todos: steps.map((title, index) => ({
      id: `todo-${index + 1}`,
      title,
      status: 'pending',
      startedAt: null,
      completedAt: null,
      blockedAt: null,
    })),
    revisionHistory: [],
    createdAt: now,
    updatedAt: now,
  };
}

export const isPlanImmutable = ({ status }: AuthoringPlan): boolean =>
  status === 'approved' || status === 'executing' || status === 'completed';

/** Edits go straight to execution, however large. */
export const classifyEditPlanRequirement = (_prompt?: string) => ({
  requiresPlan: false,
  reason: 'edit_fast_path_always',
});

/** The non-empty texts of a model's list, whose items may be objects. Empty if it is no list. */
export function itemTexts(list: unknown): string[] {
  return Array.isArray(list) ? list.map(itemText).filter(Boolean) : [];
}

function itemText(item: unknown): string {
  if (!isRecord(item)) return String(item || '').trim();
  const texts = itemTextKeys.map((key) => (typeof item[key] === 'string' ? item[key].trim() : ''));
  return texts.find(Boolean) ?? '';
}

function normalizeCapabilityPlan(value: unknown): CapabilityPlan {
  const plan = isRecord(value) ? value : {};
  const need = (...fields: unknown[]) => ({
    required: fields.some((field) => isRecord(field) && field.required === true),
  });
  const evidenceChecks = itemTexts(plan.evidenceChecks).slice(0, 12);
  return {
    schemaVersion: 1,
    // The app must declare each of these, so a name that no manifest knows would fail every run.
    manifestCapabilities: itemTexts(plan.manifestCapabilities)
      .filter((name) => getCapabilityTier(name))
      .slice(0, 16),
    sharedLibs: findLibraryIds(itemTexts(plan.sharedLibs || plan.shared_libs)).slice(0, 16),
    dependencies: itemTexts(plan.dependencies).slice(0, 16),
    python: need(plan.python),
    daemon: need(plan.daemon),
    hostProcess: need(plan.hostProcess, plan.host_process),
    evidenceChecks: evidenceChecks.length > 0 ? evidenceChecks : [...DEFAULT_EVIDENCE_CHECKS],
  };
}

/** As manifests name them; a model may write "Chart.js". Generated apps can use no other library. */
function findLibraryIds(names: string[]): string[] {
  const keyOf = (name: string) => name.toLowerCase().replace(/[^a-z\d]|\.?js$/g, '');
  const ids = Object.keys(SHARED_LIBRARY_REGISTRY);
  return names.flatMap((name) => ids.find((id) => keyOf(id) === keyOf(name)) ?? []);
}
