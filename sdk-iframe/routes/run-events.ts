import { type Context, Hono } from 'hono';
import { SSE_SCHEMA_VERSION } from '../../contracts/authoring/run-events.ts';
import type { RuntimeMode } from '../../contracts/authoring/run-record.ts';
import type { RunStateReply } from '../../contracts/authoring/server-routes.ts';
import { parseAfterSeq } from '../runs/run-event-stream.ts';
import type { ServerContext } from '../server/context.ts';
import { badRequest, requireRunId } from '../server/requests.ts';

/** Lets a reader catch up with a run: live, ended, or interrupted by the death of a server. */
export function runEventRoutes({ streams, registry, ledgers }: ServerContext): Hono {
  function subscribe(c: Context, runtimeMode: RuntimeMode): Response {
    const runId = requireRunId(c.req.param('runId'));
    const appId = c.req.query('appId') ?? '';
    const inMemory = streams.get(runId);
    if (appId && inMemory?.appId && inMemory.appId !== appId) {
      return c.json({ error: 'run stream not found for app' }, 404);
    }
    const stream = inMemory ?? streams.replay(runId, appId, runtimeMode);
    if (!stream) return c.json({ error: 'run stream not found' }, 404);
    return stream.subscribe(parseAfterSeq(c.req.raw));
  }

  function readState(appId: string, runId: string): RunStateReply | undefined {
    const authoringRun = streams.readSettledRun(runId) ?? null;
    const common = { schemaVersion: SSE_SCHEMA_VERSION, authoringRun };
    const ledger = registry.activeLedgers.get(runId);
    if (ledger) return { ...common, source: 'live', ledger };
    const transitions = ledgers.readLedgerSnapshot(appId, runId);
    if (transitions) return { ...common, source: 'jsonl', transitions };
    return authoringRun ? { ...common, source: 'authoring-run', transitions: [] } : undefined;
  }

  return new Hono()
    .get('/api/cli-chat/:runId/events', (c) => subscribe(c, 'cli'))
    .get('/api/chat/:runId/events', (c) => subscribe(c, 'sdk'))
    .get('/api/chat/state', (c) => {
      const { appId, runId } = c.req.query();
      if (!appId || !runId) throw badRequest('appId and runId required');
      const state = readState(appId, runId);
      return state ? c.json(state) : c.json({ error: 'no ledger' }, 404);
    });
}
