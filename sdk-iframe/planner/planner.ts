// Has a read-only agent propose the plan of a request, before anything is written.
import type { ResultMessage } from '@kivostrell/coding-agent/messages';
import { PLAN_READ_TOOLS, type PlannerPayload } from '../../contracts/authoring/plan.ts';
import { foldWhitespace } from '../../contracts/authoring/request-text.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { SdkClaudeCodeExecutor } from '../executor/executor.ts';
import { PRODUCT_MCP_TOOLS } from '../executor/sdk-options.ts';
import { hostnameOf, type RequestRoute } from '../model-proxy/request-route.ts';
import type { ServerContext } from '../server/context.ts';
import { recordSdkUsage } from '../sessions/recording.ts';
import { extractJsonObjectFromText } from './extract-json.ts';
import {
  fallbackPlannerPayloadFromPrompt,
  normalizePlannerPayloadCandidate,
  plannerPayloadFromModelPlanText,
} from './payload.ts';
import { PlannerError, type PlannerStreamChunk, runPlanQuery } from './plan-query.ts';
import {
  buildAuthoringPlanOnlyPrompt,
  buildJsonRepairPrompt,
  FALLBACK_PLANS,
  type PlanPromptInput,
} from './texts.ts';

interface PlannerInput extends PlanPromptInput {
  route: RequestRoute;
  /** The language of a plan that the model has not written. */
  locale: Locale;
  cwd: string;
  appId: string;
  runId: string;
  abortController?: AbortController | undefined;
  /** Its errors are ignored. */
  onStream?: ((chunk: PlannerStreamChunk) => void) | undefined;
}

type PlannerHost = Pick<ServerContext, 'config' | 'proxy'>;

const firstAttempt = 'authoring-plan-only';
const repairAttempt = `${firstAttempt}-json-repair`;

const limits = {
  create: { tools: [], maxTurns: 3, toolBudget: 2, messageBudget: 10 },
  edit: { tools: PLAN_READ_TOOLS, maxTurns: 10, toolBudget: 20, messageBudget: 50 },
};
const forbiddenTools = ['Bash', 'Write', 'Edit', 'MultiEdit', 'WebFetch', ...PRODUCT_MCP_TOOLS];

/** The model worked but gave no answer. A timeout or a provider's error reaches the user instead. */
const shouldUsePlannerFallback = (code: string) =>
  /^planner_(?:reasoning_only_\w+|empty_text|\w+_budget)$/.test(code);

export async function runAuthoringPlanOnlyPlanner(
  server: PlannerHost,
  input: PlannerInput,
): Promise<PlannerPayload> {
  const ask = createAsker(server, input);
  let attemptLabel = firstAttempt;
  try {
    const answer = await ask(buildAuthoringPlanOnlyPrompt(input), attemptLabel);
    if (!answer.trim()) throw new Error('planner_empty_text');
    const first = parsePlan(answer, input);
    if (first.plan) return first.plan;

    attemptLabel = repairAttempt;
    const repaired = await ask(buildJsonRepairPrompt(input.prompt, answer), attemptLabel).catch(
      (error) => {
        // Without the repair, only an answer in prose is of use.
        if (input.abortController?.signal.aborted || /^\s*[{`]/.test(answer)) throw error;
        console.warn(`[planner] ${attemptLabel} failed: ${messageOf(error)}`);
        return '';
      },
    );
    const { plan } = parsePlan(repaired, input);
    if (plan) return plan;
    const excerpt = foldWhitespace(answer).slice(0, 800);
    console.warn(`[planner] JSON parse failed after repair: ${first.error}; text=${excerpt}`);
    return plannerPayloadFromModelPlanText(`${answer}\n${repaired}`, input);
  } catch (error) {
    const reason = messageOf(error);
    if (!shouldUsePlannerFallback(reason)) throw error;
    const ids = `appId=${input.appId || '-'} runId=${input.runId || '-'}`;
    console.warn(`[planner] ${attemptLabel} using prompt fallback (${reason}) ${ids}`);
    if (attemptLabel === firstAttempt) {
      const text = FALLBACK_PLANS[input.locale].notice;
      stream(input, { type: 'delta', attemptLabel: `${firstAttempt}-fallback`, delta: text, text });
    }
    return fallbackPlannerPayloadFromPrompt({ ...input, reason });
  }
}

/** Each prompt is one query. A query that stops early still returns the text it produced. */
function createAsker(server: PlannerHost, input: PlannerInput) {
  const executor = new SdkClaudeCodeExecutor(server);
  const { route, cwd, appId, runId, abortController } = input;
  const { tools, maxTurns, toolBudget, messageBudget } = limits[input.op];
  const options = executor.buildOptions({
    route,
    cwd,
    abortController,
    permissionMode: 'plan',
    maxTurns,
    // For a create these are empty lists: without one, the agent would get every tool.
    toolsOverride: tools,
    allowedToolsOverride: tools,
    disallowedToolsOverride: forbiddenTools,
    additionalDirectories: [],
    targetAppId: appId,
    authoringRunId: runId,
    authoringStartedAt: new Date().toISOString(),
    onProxyEnabled({ kind: subtype }) {
      const host = hostnameOf(route.baseUrl) || '-';
      console.log(`[planner] anthropic-compatible proxy enabled runId=${runId} host=${host}`);
      stream(input, { type: 'status', attemptLabel: firstAttempt, subtype, text: '' });
    },
  });
  const settings = {
    toolBudget,
    messageBudget,
    onStream: (chunk: PlannerStreamChunk) => stream(input, chunk),
    onResult: (result: ResultMessage) => recordSdkUsage(result, input),
  };

  return async (prompt: string, attemptLabel: string): Promise<string> => {
    const query = executor.run({ prompt, options });
    try {
      return await runPlanQuery(query, { ...settings, attemptLabel });
    } catch (error) {
      const hasText = error instanceof PlannerError && error.partialText.trim() !== '';
      if (!hasText || abortController?.signal.aborted) throw error;
      console.warn(
        `[planner] ${attemptLabel} stopped early (${error.message}); using partial model text`,
      );
      return error.partialText;
    }
  };
}

function parsePlan(answer: string, input: PlannerInput) {
  try {
    return { plan: normalizePlannerPayloadCandidate(extractJsonObjectFromText(answer), input) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

function stream({ onStream }: PlannerInput, chunk: PlannerStreamChunk): void {
  try {
    onStream?.(chunk);
  } catch (error) {
    console.warn(`[planner] progress callback failed: ${messageOf(error)}`);
  }
}
