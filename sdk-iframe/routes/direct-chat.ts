import { Hono } from 'hono';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { SSE_SCHEMA_VERSION as schemaVersion } from '../../contracts/authoring/run-events.ts';
import type { AbortReply } from '../../contracts/authoring/server-routes.ts';
import { isText } from '../../contracts/records.ts';
import type { DirectChats } from '../direct-chat/direct-chats.ts';
import { chooseApiKey, readRequestRoute } from '../model-proxy/request-route.ts';
import { parseAfterSeq } from '../runs/run-event-stream.ts';
import type { ServerContext } from '../server/context.ts';
import {
  badRequest,
  readJsonBody,
  readLocale,
  requireJsonContentType,
  requireRunId,
  resolveCwd,
} from '../server/requests.ts';

/** Hands messages straight to a coding agent, which keeps its conversation between them. */
export function directChatRoutes(context: ServerContext): Hono {
  let chats: Promise<DirectChats> | undefined;
  return new Hono()
    .post('/api/cli-chat', async (c) => {
      requireJsonContentType(c.req);
      const order = readTurnOrder(context, await readJsonBody(c.req));
      // On first use: most servers never start such a chat.
      chats ??= import('../direct-chat/direct-chats.ts').then(
        (one) => new one.DirectChats(context),
      );
      return (await chats).startTurn({ ...order, afterSeq: parseAfterSeq(c.req.raw) });
    })
    .post('/api/cli-chat/:runId/abort', async (c) => {
      const runId = requireRunId(c.req.param('runId'));
      const aborted = (await chats)?.interrupt(runId) ?? false;
      return c.json({ schemaVersion, ok: true, aborted } satisfies AbortReply);
    });
}

function readTurnOrder({ config }: ServerContext, body: Record<string, unknown>) {
  const { prompt, runId, appId } = body;
  if (runId !== undefined && !isSafeId(runId)) {
    throw badRequest('runId must match /^[A-Za-z0-9._-]+$/');
  }
  if (!isText(prompt) || !prompt.trim()) throw badRequest('prompt required');
  // A name with a leading dot is one of the server's own folders, such as the history.
  if (appId !== undefined && (!isSafeId(appId) || appId.startsWith('.'))) {
    throw badRequest('invalid appId');
  }
  const route = readRequestRoute(body);
  const { ANTHROPIC_AUTH_TOKEN, ANTHROPIC_API_KEY } = process.env;
  const env = { ...process.env, ANTHROPIC_API_KEY: ANTHROPIC_AUTH_TOKEN || ANTHROPIC_API_KEY };
  const apiKey = chooseApiKey(route, env);
  return {
    prompt,
    runId,
    appId,
    workspace: resolveCwd(config, body),
    route: { ...route, apiKey },
    locale: readLocale(body),
  };
}
