// The user's answer to a plan, typed or by button. Approval and feedback each start a run.
import type { DescribedElement } from '../../../contracts/element-block.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { closePlanCard, findWaitingPlanId, updatePlanMessage } from '../cards/plans.ts';
import { addNotice } from '../items.ts';
import { inTurn, submitJob } from '../run/driver.ts';
import { postPlanAction, RequestRefused } from '../server-api.ts';
import { getState, type Job, transcript, watchConversation } from '../state.ts';
import { t } from '../texts/catalog.ts';
import type { CardAction } from '../transcript/cards/card-actions.ts';
import { findOpenRequests, pathsOf } from './requests.ts';
import { buildPromptWithSelection } from './selection.ts';

type PlanAction = Extract<CardAction, { planId: string }>;

const isPlanApprovalReply = (text: string) =>
  /^(?:继续吧?|批准|同意|确认|开始吧?|执行|好的?|可以|continue|approve|go ahead|ok|yes)[。.!！]*$/i.test(
    text.trim(),
  );

/** False if no plan waits. Call it in the message's turn, with no run active. */
export async function handlePlanTextReply(
  { prompt, messages = [] }: Job,
  selection: DescribedElement[],
): Promise<boolean> {
  const planId = findWaitingPlanId();
  if (!planId) return false;
  for (const message of messages) message.isAnswer = true;
  await reportFailure(planId, t('plans.replyFailed'), () => {
    if (isPlanApprovalReply(prompt)) return approve(planId, t('plans.continued'));
    addNotice(t('plans.revising'));
    const feedback = buildPromptWithSelection(prompt, selection);
    return revise(planId, feedback, feedback);
  });
  return true;
}

export function handlePlanAction(action: PlanAction): void {
  inTurn(async () => {
    // A second click finds the run of the first, or its card gone.
    const hasCard = transcript.getMessages().some(({ id }) => id === action.cardId);
    if (getState().run || !hasCard) return;
    await reportFailure(action.planId, t('plans.actionFailed'), () => perform(action));
  });
}

async function perform(action: PlanAction): Promise<void> {
  const { planId } = action;
  if (action.type === 'plan_approve') return approve(planId, t('plans.approved'));
  if (action.type === 'plan_reject') return reject(planId);
  const isFeedback = action.type === 'plan_feedback';
  const prompt = isFeedback ? action.feedback.trim() : t('plans.regenerate');
  if (!prompt) return;
  transcript.addUserMessage(prompt).isAnswer = true;
  return revise(planId, prompt, isFeedback ? prompt : 'regenerate');
}

async function approve(planId: string, label: string): Promise<void> {
  const isCurrent = watchConversation();
  const plan = await postPlanAction(planId, 'approve');
  if (!isCurrent()) return;
  updatePlanMessage(plan);
  transcript.addChoiceTag({ label, text: plan.title || t('cards.planTitle') });
  const approval = { approvedPlanId: planId, approvedPlanToken: plan.executionToken };
  // The planner reads no files, so those of the request and of the replies are for this run.
  const localPaths = pathsOf(findOpenRequests());
  await submitJob({ prompt: t('prompts.executePlan'), localPaths, plan: approval });
}

async function reject(planId: string): Promise<void> {
  const isCurrent = watchConversation();
  const plan = await postPlanAction(planId, 'reject', { reason: 'user_cancelled' });
  if (!isCurrent()) return;
  updatePlanMessage(plan);
  addNotice(t('plans.cancelled'));
}

const revise = (planFeedbackPlanId: string, prompt: string, planFeedback: string) =>
  submitJob({ prompt, localPaths: [], plan: { planFeedbackPlanId, planFeedback } });

async function reportFailure(planId: string, fallback: string, act: () => Promise<void>) {
  try {
    await act();
  } catch (error) {
    const isRefused = error instanceof RequestRefused;
    // A plan that is gone would otherwise take every later message as feedback.
    if (isRefused && error.status === 404) closePlanCard(planId);
    addNotice(isRefused ? messageOf(error) : fallback, 'error');
  }
}
