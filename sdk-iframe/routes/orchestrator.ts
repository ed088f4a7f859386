import { Hono } from 'hono';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { sanitizeTranscriptContext } from '../../contracts/authoring/run-request.ts';
import { isText } from '../../contracts/records.ts';
import { findCliIdError, readRequestRoute } from '../model-proxy/request-route.ts';
import type { RunOrder } from '../orchestrator/run-state.ts';
import { startOrchestratorRun } from '../orchestrator/start-run.ts';
import { collectLocalReferences } from '../prompts/local-references.ts';
import type { ServerConfig } from '../server/config.ts';
import type { ServerContext } from '../server/context.ts';
import {
  badRequest,
  readJsonBody,
  readLocale,
  requireRunId,
  resolveCwd,
  resolvePermissionMode,
} from '../server/requests.ts';
import { answerWithPlannedRun, namesPlan } from './planned-runs.ts';

/** Creates or edits an app, and answers with the run's events. */
export function orchestratorRoutes(context: ServerContext): Hono {
  return new Hono().post('/api/orchestrator-create', async (c) => {
    const body = await readJsonBody(c.req);
    // The chat page sends the approval of a plan, and feedback on one, to this route too.
    if (namesPlan(body)) return answerWithPlannedRun(context, body);
    return startOrchestratorRun(context, readRunOrder(context.config, body)).subscribe(0);
  });
}

function readRunOrder(config: ServerConfig, body: Record<string, unknown>): RunOrder {
  const { prompt, appId, supersedesAppId, localPaths, ignoresPromptPaths } = body;
  const runId = requireRunId(body.runId);
  if (!isText(prompt) || !prompt.trim()) throw badRequest('prompt required');
  const route = readRequestRoute(body);
  const cliIdError = findCliIdError(route);
  if (cliIdError) throw badRequest(cliIdError);
  resolvePermissionMode(config, body.permissionMode);
  const cwd = resolveCwd(config, body);
  // A name with a leading dot is one of the server's own folders, such as the history.
  if (!cwd || !isSafeId(appId) || appId.startsWith('.')) throw badRequest('invalid appId');
  return {
    runId,
    appId,
    supersedesAppId: isSafeId(supersedesAppId) ? supersedesAppId : undefined,
    cwd,
    prompt,
    references: collectLocalReferences({ prompt, localPaths, ignoresPromptPaths }),
    transcript: sanitizeTranscriptContext(body.transcriptContext),
    route,
    wantsSpec: body.spec === true,
    locale: readLocale(body),
  };
}
