import { mkdirSync } from 'node:fs';
import { Hono, type HonoRequest } from 'hono';
import { HTTPException } from 'hono/http-exception';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import type { AuthoringPlan } from '../../contracts/authoring/plan.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { findCliIdError, readRequestRoute } from '../model-proxy/request-route.ts';
import { isPlanImmutable } from '../plans/draft-plan.ts';
import type { ServerContext } from '../server/context.ts';
import { badRequest, readJsonBody, readLocale, resolveCwd } from '../server/requests.ts';

type Body = Record<string, unknown>;

/** What the user can do to a plan between its planning run and its execution run. */
export function planRoutes(context: ServerContext): Hono {
  const { plans } = context;
  const actions: Record<string, (planId: string, body: Body) => Response | Promise<Response>> = {
    approve: (planId) => respondWith(plans.approve(planId)),
    reject: (planId, { reason }) => respondWith(plans.reject(planId, clip(reason, 2000))),
    feedback: (planId, body) => revise(context, planId, clip(body.feedback, 4000), body),
    regenerate: (planId, body) => revise(context, planId, 'regenerate', body),
  };
  const routes = new Hono();
  for (const [name, act] of Object.entries(actions)) {
    routes.post(`/api/authoring-plans/:planId/${name}`, async ({ req }) =>
      act(requirePlanId(req), await readJsonBody(req)),
    );
  }
  return routes;
}

async function revise(context: ServerContext, planId: string, feedback: string, body: Body) {
  const { plans, config } = context;
  const plan = plans.readPlan(planId);
  if (!plan || isPlanImmutable(plan)) return respondWithRevision(plan);
  const route = readRequestRoute(body);
  const locale = readLocale(body);
  const cliIdError = findCliIdError(route);
  if (cliIdError) throw badRequest(cliIdError);
  const cwd =
    (body.cwd !== undefined && resolveCwd(config, { cwd: body.cwd })) || config.draftsRoot;
  try {
    mkdirSync(config.draftsRoot, { recursive: true });
    const { runAuthoringPlanOnlyPlanner } = await import('../planner/planner.ts');
    const { op, appId, runId, branchBaseAt } = plan;
    const payload = await runAuthoringPlanOnlyPlanner(context, {
      op,
      prompt: plan.prompt || plan.summary,
      feedback,
      previousPlan: plan,
      route,
      locale,
      cwd,
      appId,
      runId,
      branchBaseAt,
    });
    // The plan may have been approved while the planner ran.
    return respondWithRevision(plans.revise(planId, feedback, payload, locale));
  } catch (error) {
    throw new HTTPException(502, { message: messageOf(error) || 'plan revision failed' });
  }
}

function respondWithRevision(plan: AuthoringPlan | null): Response {
  return plan && isPlanImmutable(plan)
    ? Response.json({ error: 'approved plan is immutable', plan }, { status: 409 })
    : respondWith(plan);
}

function respondWith(plan: AuthoringPlan | null): Response {
  return plan
    ? Response.json({ ok: true, plan })
    : Response.json({ error: 'plan not found' }, { status: 404 });
}

function requirePlanId(request: HonoRequest): string {
  const planId = request.param('planId');
  if (!isSafeId(planId)) throw badRequest('invalid planId');
  return planId;
}

const clip = (text: unknown, maxLength: number) =>
  typeof text === 'string' ? text.trim().slice(0, maxLength) : '';
