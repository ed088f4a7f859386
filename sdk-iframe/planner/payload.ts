// The three sources of a plan, best first: the model's JSON, its prose, and the request alone.
import { MAX_PLAN_STEPS, type PlannerPayload } from '../../contracts/authoring/plan.ts';
import { foldWhitespace } from '../../contracts/authoring/request-text.ts';
import { isRecord } from '../../contracts/records.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import {
  inferPlannerCapabilityPlanFromText,
  mergeInferredPlannerCapabilityPlan,
  NETWORK_CAPABILITY,
  type PlanRequest,
  PROCESS_CAPABILITY,
  PROSE_KEYWORDS,
} from './capability-inference.ts';
import { findJson } from './extract-json.ts';
import { FALLBACK_PLANS } from './texts.ts';

export const hasSteps = (value: unknown): boolean =>
  isRecord(value) && Array.isArray(value.steps) && value.steps.some(Boolean);

export function normalizePlannerPayloadCandidate(
  candidate: unknown,
  request: PlanRequest,
): PlannerPayload {
  if (typeof candidate !== 'object' || !candidate) throw new Error('planner_payload_not_object');
  const payload = candidate as PlannerPayload;
  if (hasSteps(payload)) return mergeInferredPlannerCapabilityPlan(payload, request);
  const prose = [payload.content, payload.plan, payload.markdown].find(
    (text): text is string => typeof text === 'string' && text.trim() !== '',
  );
  if (!prose) throw new Error('planner_steps_required');
  return mergeInferredPlannerCapabilityPlan(
    plannerPayloadFromModelPlanText(prose, request),
    request,
  );
}

/** JSON in the text is returned as it is, even without steps; the plan store then refuses it. */
export function plannerPayloadFromModelPlanText(
  text: string,
  { prompt }: PlanRequest,
): PlannerPayload {
  const summary = foldWhitespace(text);
  if (!summary) throw new Error('planner_empty_text');
  const json = findJson(text);
  if (json !== undefined) return isRecord(json) ? json : {};

  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const titleLine = lines.find((line) => /方案|plan|title/i.test(line)) ?? lines[0] ?? '';
  const steps = lines
    .map((line) => /^(?:[-*]|\d+[.)、])(.*)/.exec(line)?.[1] ?? '')
    .map((step) => step.replace(/[`*_]/g, '').trim())
    .filter((step) => step && !/^风险|risk/i.test(step));
  return {
    title: titleLine.replace(/^[#>*\-\s]+/, '').slice(0, 120),
    summary: summary.slice(0, 500),
    steps: (steps.length > 0 ? steps : [summary])
      .slice(0, MAX_PLAN_STEPS)
      .map((step) => step.slice(0, 180)),
    risks: lines.filter((line) => /风险|risk|注意|缺失|权限/.test(line)).slice(0, 6),
    capabilityPlan: inferPlannerCapabilityPlanFromText(`${text}\n${prompt}`, PROSE_KEYWORDS),
  };
}

export function fallbackPlannerPayloadFromPrompt({
  op,
  prompt,
  reason = 'planner_fallback',
  locale,
}: PlanRequest & { reason?: string; locale: Locale }): PlannerPayload {
  const { titles, steps, summary, emptyRequest, risks } = FALLBACK_PLANS[locale];
  const request = foldWhitespace(prompt).slice(0, 360);
  const [sentence = ''] = request.replace(/^https?:\/\/\S+\s*/i, '').split(/[。！？.!?]/);
  const capabilityPlan = inferPlannerCapabilityPlanFromText(prompt);
  const names = capabilityPlan.manifestCapabilities;
  return {
    title: (sentence.trim() || titles[op]).slice(0, 80),
    summary: summary + (request || emptyRequest),
    steps: steps[op],
    risks: [
      risks.always,
      ...(names.includes(NETWORK_CAPABILITY) ? [risks.network] : []),
      ...(names.includes(PROCESS_CAPABILITY) ? [risks.process] : []),
    ],
    capabilityPlan,
    fallback: { reason, source: 'prompt' },
  };
}
