import { Hono } from 'hono';
import { setStatus, statusTransition } from '../../contracts/authoring/delivery-ledger.ts';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { noteReadOthers } from '../../contracts/authoring/read-others.ts';
import { SSE_SCHEMA_VERSION as schemaVersion } from '../../contracts/authoring/run-events.ts';
import type { AbortReply, LiveInputReply } from '../../contracts/authoring/server-routes.ts';
import { sanitizeLogContent } from '../../contracts/log-sanitizer.ts';
import { trimmed } from '../../contracts/records.ts';
import type { ServerContext } from '../server/context.ts';
import { readJsonBody, requireRunId } from '../server/requests.ts';

const userAbort = 'user-abort';
const noLongerAccepting = 'run is no longer accepting input';

/** What the user can do to a live run: send it a follow-up, or stop it. */
export function runControlRoutes(context: ServerContext): Hono {
  const { registry, ledgers, runStore } = context;
  return new Hono()
    .post('/api/chat/:runId/input', async (c) => {
      const body = await readJsonBody(c.req);
      const id = trimmed(body.clientInputId);
      const clientInputId = isSafeId(id) ? id : null;
      const runId = c.req.param('runId');
      const { cwd } = (isSafeId(runId) && runStore.readRun(runId)) || {};
      if (cwd && body.hasPastedText === true) noteReadOthers(cwd);
      return deliverInput(context, runId, trimmed(body.prompt), clientInputId);
    })
    .post('/api/chat/:runId/abort', (c) => {
      const runId = requireRunId(c.req.param('runId'));
      const ledger = registry.activeLedgers.get(runId);
      if (ledger) {
        setStatus(ledger, 'aborted', userAbort);
        ledgers.appendTransition(ledger.appId, runId, statusTransition('aborted', userAbort));
      }
      const controller = registry.activeRuns.get(runId);
      const aborted = controller?.signal.aborted === false;
      controller?.abort(userAbort);
      return c.json({ schemaVersion, ok: true, aborted } satisfies AbortReply);
    });
}

function deliverInput(
  { registry, streams }: ServerContext,
  runId: string,
  prompt: string,
  clientInputId: string | null,
): Response {
  const run = `runId=${runId}`;
  const excerpt = `prompt=${JSON.stringify(sanitizeLogContent(prompt).slice(0, 160))}`;
  const accept = (how: string, extra?: Pick<LiveInputReply, 'mode'>) => {
    console.log(`[chat] live input ${run} ${how} clientInputId=${clientInputId ?? '-'} ${excerpt}`);
    const reply: LiveInputReply = { schemaVersion, ok: true, clientInputId, ...extra };
    return Response.json(reply);
  };
  if (!isSafeId(runId))
    return refuse(400, 'invalid runId', `invalid runId=${JSON.stringify(runId)}`);
  if (!prompt) return refuse(400, 'prompt required', `empty prompt ${run}`);

  const input = registry.activeInputStreams.get(runId);
  if (input) {
    if (input.pushLiveInput(prompt, clientInputId)) return accept('accepted=true');
    const reason = input.closedReason;
    const detail = `terminal stream ${run} reason=${reason} ${excerpt}`;
    return refuse(409, noLongerAccepting, detail, { reason });
  }

  const write = registry.activeOrchestratorInputs.get(runId);
  if (!write) {
    return refuse(404, 'active input stream not found', `no active stream ${run} ${excerpt}`);
  }
  if (!write(prompt, 'interjection')) {
    return refuse(409, noLongerAccepting, `orchestrator ended ${run} ${excerpt}`);
  }
  // Without the acknowledgement, the page would send the input again as a new run.
  if (clientInputId) streams.get(runId)?.append('live_input_consumed', { clientInputId });
  return accept('accepted (orchestrator)', { mode: 'orchestrator' });
}

function refuse(status: number, error: string, logDetail: string, extra?: object): Response {
  console.warn(`[chat] live input rejected: ${logDetail}`);
  return Response.json({ ok: false, error, ...extra }, { status });
}
