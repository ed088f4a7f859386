// Shows the plan of a planned run. Its card is also the record of a plan that waits for an answer,
// so the wait is saved and restored with the transcript.
import type { AuthoringPlan } from '../../../contracts/authoring/plan.ts';
import { isText } from '../../../contracts/records.ts';
import { cardsOf, replaceItem } from '../items.ts';
import { markChanged, transcript } from '../state.ts';
import { t } from '../texts/catalog.ts';
import type { AssistantText } from '../transcript/store/messages.ts';

const source = 'host_progress';
const maxSteps = 6;

function formatAuthoringPlanMessage(plan: AuthoringPlan): string {
  const steps = plan.steps.slice(0, maxSteps).map((step, index) => `${index + 1}. ${step}`);
  return [
    t(plan.revision > 1 ? 'plans.revised' : 'plans.proposed'),
    plan.title,
    plan.summary,
    steps.length > 0 && [t('plans.steps'), ...steps].join('\n'),
    plan.status === 'draft' && t('plans.howToAnswer'),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Every revision keeps its text. The card follows the newest, until the plan is decided. */
export function updatePlanMessage(plan: AuthoringPlan): void {
  const { planId, revision, status, title, capabilityPlan } = plan;
  const suffix = revision > 1 ? `:rev-${revision}` : '';
  upsertText(`plan-text:${planId}${suffix}`, formatAuthoringPlanMessage(plan), 'done');
  closePlanCard(planId);
  if (status !== 'draft') return;
  // Neither the steps, which stand just above, nor the token.
  const payload = { planId, title, status, capabilityPlan };
  transcript.addCard('plan', payload, { source, cardKey: `plan:${planId}` });
}

export function updatePlanStreamMessage(runId: string, text: string): void {
  const shown = `${t('plans.readOnly')}\n\n${readPlanDraft(text) || t('plans.generating')}`;
  upsertText(`plan-stream:${runId}`, shown, 'streaming');
}

const jsonText = /"((?:[^"\\]|\\.)*)(?:"|$)/g;

/** The planner writes JSON, which arrives bit by bit. */
export function readPlanDraft(text: string): string {
  if (!/^\s*(?:```\w*\s*)?\{/.test(text)) return text.trim();
  const textsIn = (json = '') =>
    Array.from(json.matchAll(jsonText), ([, value = '']) =>
      value.replace(/\\n/g, '\n').replace(/\\(.)/g, '$1'),
    );
  const after = (pattern: RegExp) => textsIn(pattern.exec(text)?.[1]);
  const steps = after(/"steps"\s*:\s*\[([^\]]*)/).map((step, index) => `${index + 1}. ${step}`);
  const [title, summary] = ['title', 'summary'].map(
    (name) => after(new RegExp(`"${name}"\\s*:\\s*(".*)`, 's'))[0],
  );
  return [title, summary, steps.join('\n')].filter(Boolean).join('\n\n');
}

/** The planner's raw answer is of no use once its run has ended. */
export const removePlanStreamMessage = (runId: string) => replaceItem(`plan-stream:${runId}`);

export function closePlanCard(planId: string): void {
  for (const card of cardsOf('plan')) if (card.payload.planId === planId) replaceItem(card.id);
}

/** A card that the agent wrote stands for no stored plan. */
export function findWaitingPlanId(): string | undefined {
  const planId = cardsOf('plan').findLast((card) => card.source === source)?.payload.planId;
  return isText(planId) ? planId : undefined;
}

function upsertText(id: string, text: string, status: AssistantText['status']): void {
  const item = transcript.getMessages().findLast((one) => one.id === id);
  if (item) Object.assign(item, { text, status });
  else transcript.addAssistantMessage(text, { id, status, source });
  markChanged();
}
