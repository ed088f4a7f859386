// The prompts of an execution. Each comes with the platform's own share of its text, which is what
// the prompt policy judges: the user may well ask for "a one-turn game".
import { foldWhitespace } from '../../contracts/authoring/request-text.ts';
import { formatApprovedPlanForPrompt } from '../plans/plan-prompt.ts';
import {
  buildClientChoicePrompt,
  buildClientCreatePrompt,
  buildClientFollowUpPrompt,
  buildClientRepairPrompt,
  type PromptOptions,
  type RepairPromptOptions,
} from '../prompts/create-app-standard.ts';
import { describeUnfinishedWork } from '../prompts/unfinished-work.ts';
import type { Execution } from './execution.ts';
import { agentTexts } from './texts.ts';

export interface AgentPrompt {
  text: string;
  platformText: string;
}

type Evidence = Pick<PromptOptions, 'debugEvidence' | 'sandboxStateCapsule'>;

export function createFirstPrompt(execution: Execution, evidence: Evidence): AgentPrompt {
  const { debugEvidence, sandboxStateCapsule } = evidence;
  // The conversation that is resumed may say that replaced files were written.
  const { unfinishedWork, run } = execution;
  const prompt =
    executionPromptOf(execution) + describeUnfinishedWork(unfinishedWork, run.order.locale);
  const transcriptContext = execution.run.order.transcript;
  if (execution.isChoiceOnly) {
    return compose(execution, buildClientChoicePrompt, { prompt, transcriptContext });
  }
  if (!execution.existingApp) return compose(execution, buildClientCreatePrompt, { prompt });
  return compose(execution, buildClientFollowUpPrompt, {
    prompt: sandboxStateCapsule ? `${prompt}\n\n${sandboxStateCapsule}` : prompt,
    transcriptContext,
    debugEvidence,
  });
}

export const createFollowUpPrompt = (execution: Execution, prompt: string): AgentPrompt =>
  compose(execution, buildClientFollowUpPrompt, { prompt });

export const createRepairPrompt = (execution: Execution, options: RepairPromptOptions) =>
  compose(execution, buildClientRepairPrompt, options);

/** A fresh session knows nothing, so it gets the interrupted prompt and the user's remarks again. */
export function buildContextOverflowContinuationPrompt(
  execution: Execution,
  interrupted: AgentPrompt,
): AgentPrompt {
  const request = executionPromptOf(execution);
  const { text, platformText } = interrupted;
  const task = text.includes(request) ? text : `User request:\n${request}\n\n${text}`;
  return {
    text: agentTexts.continuation(
      buildAuthoringContinuitySummary(execution),
      [task, ...execution.input.takenUserInputs.map(agentTexts.remark)].join('\n\n'),
    ),
    platformText: agentTexts.continuation('', platformText),
  };
}

/** What the agent must still know after it has lost its context. */
export function buildAuthoringContinuitySummary(execution: Execution): string {
  const { run, gates, installedApp } = execution;
  const { appDataRoot, discoveryPath } = run.server.config;
  const fields = {
    authoringAppId: run.order.appId,
    operation: execution.existingApp ? 'edit_app' : 'create_app',
    runId: run.order.runId,
    claudeSdkSession: execution.sessionId,
    workspace: run.order.cwd,
    currentClientAppsRoot: appDataRoot,
    currentClientDiscovery: discoveryPath,
    installedAppId: installedApp?.appId,
    installedAppDir: installedApp?.appDir,
    missingDeliveryGates: gates.missingGates.join(', ') || 'none',
    latestFailure: JSON.stringify(gates.failures.at(-1))?.slice(0, 900) ?? 'none',
    latestUserGoal: foldWhitespace(execution.goal).slice(0, 1200),
  };
  return Object.entries(fields)
    .map(([name, value]) => `${name}: ${value || '-'}`)
    .join('\n');
}

/** Whether a request reports a problem with the running app, rather than asking for a change. */
export const isRuntimeIssuePrompt = (text: string): boolean =>
  /不能用|无法使用|没法用|打不开|(没有?|无)反应|报错|错误|运行情况|运行时|页面不对|预览不对|没有?[产输]出|卡住|一直循环|自己看|右侧|(输入|点).{0,60}不/.test(
    text.replace(/\s+/g, ''),
  );

function executionPromptOf({ plan, goal, run }: Execution): string {
  if (!plan) return goal;
  const requests = new Set([goal, run.order.prompt]);
  return [formatApprovedPlanForPrompt(plan, run.order.locale), ...requests]
    .filter(Boolean)
    .join('\n\n');
}

function compose(
  { run, existingApp, references }: Execution,
  build: (options: RepairPromptOptions) => string,
  options: RepairPromptOptions,
): AgentPrompt {
  const { appId, runId, locale } = run.order;
  const { existingAppOverride = existingApp, finalRuntimeEvidenceRepair } = options;
  const shape = { existingAppOverride, finalRuntimeEvidenceRepair };
  return {
    text: build({ appId, runId, locale, localReferences: references, ...options, ...shape }),
    platformText: build(shape),
  };
}
