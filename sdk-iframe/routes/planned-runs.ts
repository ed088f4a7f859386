import { randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { sanitizeTranscriptContext } from '../../contracts/authoring/run-request.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import {
  endpointOf,
  findCliIdError,
  type RequestRoute,
  readRequestRoute,
} from '../model-proxy/request-route.ts';
import type { PlannedOrder } from '../planned-run/run.ts';
import type { ServerContext } from '../server/context.ts';
import {
  badRequest,
  readJsonBody,
  readLocale,
  requireJsonContentType,
  requireRunId,
  resolveCwd,
  resolvePermissionMode,
} from '../server/requests.ts';

type Body = Record<string, unknown>;

/** The desktop merges any other run's new app by itself, which would race the run's promotion. */
const CREATE_RUN_PREFIX = 'create-run-';

/** Drafts, revises or executes a plan, or edits an app, and answers with the run's events. */
export function plannedRunRoutes(context: ServerContext): Hono {
  return new Hono().post('/api/chat', async (c) => {
    requireJsonContentType(c.req);
    return answerWithPlannedRun(context, await readJsonBody(c.req));
  });
}

export const namesPlan = (body: Body): boolean =>
  isText(body.approvedPlanId) || isText(body.planFeedbackPlanId);

export async function answerWithPlannedRun(context: ServerContext, body: Body): Promise<Response> {
  const order = readPlannedOrder(context, body);
  // On first use: most servers never start such a run.
  const { startPlannedRun } = await import('../planned-run/start-run.ts');
  return startPlannedRun(context, order);
}

function readPlannedOrder({ config, plans }: ServerContext, body: Body): PlannedOrder {
  const { appId, supersedesAppId, localPaths, ignoresPromptPaths } = body;
  const runId = requireRunId(body.runId ?? CREATE_RUN_PREFIX + randomUUID());
  const prompt = isText(body.prompt) ? body.prompt.trim() : '';
  const task = readTask(body, prompt);
  const route = readRequestRoute(body);
  const cliIdError = findCliIdError(route);
  if (cliIdError) throw badRequest(cliIdError);
  requireUsableEndpoint(route);
  const permissionMode = resolvePermissionMode(config, body.permissionMode);

  const plan = 'planId' in task ? plans.readPlan(task.planId) : null;
  const existingApp = (body.existingApp ?? plan?.op === 'edit') === true;
  if (task.kind === 'execute' && !existingApp && !runId.startsWith(CREATE_RUN_PREFIX)) {
    throw badRequest(`the runId of a create must start with "${CREATE_RUN_PREFIX}"`);
  }
  // A name with a leading dot is one of the server's own folders, such as the history.
  const cwd = isSafeId(appId) && !appId.startsWith('.') && resolveCwd(config, body);
  if (!cwd || !isSafeId(appId)) throw badRequest('invalid appId');
  return {
    runId,
    locale: readLocale(body),
    appId,
    cwd,
    prompt,
    existingApp,
    route,
    permissionMode,
    localPaths,
    ignoresPromptPaths,
    task,
    supersedesAppId: isSafeId(supersedesAppId) ? supersedesAppId : undefined,
    transcript: sanitizeTranscriptContext(body.transcriptContext),
  };
}

/** Once the run's stream is open, an error from reading the route would leave it open for good. */
function requireUsableEndpoint(route: RequestRoute): void {
  try {
    endpointOf(route);
  } catch (error) {
    throw badRequest(messageOf(error));
  }
}

function readTask(body: Body, prompt: string): PlannedOrder['task'] {
  const { approvedPlanId, approvedPlanToken: token, planFeedbackPlanId, planFeedback } = body;
  if (isText(approvedPlanId)) {
    return { kind: 'execute', planId: approvedPlanId, token: isText(token) ? token : '' };
  }
  const feedback = isText(planFeedback) ? planFeedback : prompt;
  if (isText(planFeedbackPlanId) && feedback) {
    return { kind: 'revise', planId: planFeedbackPlanId, feedback };
  }
  if (!prompt) throw badRequest('prompt required');
  return { kind: body.existingApp === true ? 'edit' : 'plan' };
}
