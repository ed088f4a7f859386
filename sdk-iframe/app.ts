import { Hono } from 'hono';
import { HTTPException } from 'hono/http-exception';
import { directChatRoutes } from './routes/direct-chat.ts';
import { draftRoutes } from './routes/drafts.ts';
import { healthRoutes } from './routes/health.ts';
import { orchestratorRoutes } from './routes/orchestrator.ts';
import { pageRoutes } from './routes/pages.ts';
import { plannedRunRoutes } from './routes/planned-runs.ts';
import { planRoutes } from './routes/plans.ts';
import { routingRoutes } from './routes/routing.ts';
import { runControlRoutes } from './routes/run-control.ts';
import { runEventRoutes } from './routes/run-events.ts';
import type { ServerContext } from './server/context.ts';
import { guardOrigins } from './server/origin-guard.ts';
import { guardToken } from './server/token-guard.ts';

/** One line per group of routes. The pages come last, since they take every other path. */
const routeGroups: ((context: ServerContext) => Hono)[] = [
  healthRoutes,
  draftRoutes,
  runEventRoutes,
  runControlRoutes,
  routingRoutes,
  orchestratorRoutes,
  plannedRunRoutes,
  planRoutes,
  directChatRoutes,
  ({ proxy }) => proxy.routes,
  pageRoutes,
];

export function createApp(context: ServerContext): Hono {
  const app = new Hono().use(guardOrigins(context), guardToken(context));
  for (const createRoutes of routeGroups) app.route('/', createRoutes(context));
  return app
    .notFound((c) => c.json({ error: 'not found' }, 404))
    .onError((error, c) => {
      if (error instanceof HTTPException) {
        return error.res ?? c.json({ error: error.message }, error.status);
      }
      // The route's pattern, not its path: the path of the model proxy holds a token.
      console.error(`[desktop-sdk-iframe] ${c.req.method} ${c.req.routePath} failed:`, error);
      return c.json({ error: error.message }, 500);
    });
}
