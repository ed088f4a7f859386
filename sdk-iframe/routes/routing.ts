import { type Context, Hono } from 'hono';
import { sanitizeTranscriptContext } from '../../contracts/authoring/run-request.ts';
import { findCliIdError, readRequestRoute } from '../model-proxy/request-route.ts';
import { askAgent } from '../routing/ask-agent.ts';
import { answerChat } from '../routing/chat-answer.ts';
import { createHandoffPrompt } from '../routing/handoff-prompt.ts';
import { routeIntent } from '../routing/route-intent.ts';
import type { RoutingInput } from '../routing/routing-input.ts';
import { understand } from '../routing/understand.ts';
import type { ServerContext } from '../server/context.ts';
import { badRequest, readJsonBody, readLocale } from '../server/requests.ts';

/** Short model calls about a chat message. Each has a fallback, so a failed call is no error. */
export function routingRoutes(context: ServerContext): Hono {
  const post = (task: (input: RoutingInput) => Promise<object>) => async (c: Context) =>
    Response.json(await task(readRoutingInput(await readJsonBody(c.req))));
  const understandWithAgent = (input: RoutingInput) =>
    understand(input, {
      askAgent: (route, prompt) => askAgent(context, route, prompt),
      appNames: context.installedApps.listNames(),
    });
  const answerWithEvidence = (input: RoutingInput) =>
    answerChat(input, {
      discoveryPath: context.config.discoveryPath,
      findAppDir: (appId) => context.installedApps.getInstalledAppReference(appId)?.appDir,
    });
  return new Hono()
    .post('/api/understand', post(understandWithAgent))
    .post('/api/route-intent', post(routeIntent))
    .post('/api/chat-answer', post(answerWithEvidence))
    .post('/api/create-handoff-prompt', post(createHandoffPrompt));
}

function readRoutingInput(body: Record<string, unknown>): RoutingInput {
  const { prompt } = body;
  if (typeof prompt !== 'string' || prompt === '') throw badRequest('prompt required');
  const route = readRequestRoute(body);
  const cliIdError = findCliIdError(route);
  if (cliIdError) throw badRequest(cliIdError);
  return {
    prompt,
    route,
    transcript: sanitizeTranscriptContext(body.transcriptContext),
    existingApp: body.existingApp === true,
    hasSelectedElements: body.hasSelectedElements === true,
    locale: readLocale(body),
    body,
  };
}
