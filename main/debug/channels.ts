// The debug API for the shell and the CLI bridge.
import type {
  DebugBaselineReply,
  DebugBaselineRequest,
  DebugSessionReply,
  DebugSessionRequest,
} from '../../contracts/ipc/debug.ts';
import { handleOrReject } from '../ipc/registry.ts';
import { type AuditedReply, type DebugCaller, recordDebugAudit } from './audit.ts';
import * as operations from './operations.ts';
import { checkRateLimit, type LimitedChannel } from './rate-limits.ts';
import { orFailure } from './refusal.ts';
import {
  createRun,
  disposeRunStore,
  hasRun,
  listRuns,
  pruneExpiredRuns,
  resetBaseline,
} from './runs.ts';

export const runDebugCheck = gated('check', operations.check);
export const runDebugInspect = gated('inspect', operations.inspect);

export function registerDebugIPC(): void {
  const runDebugSimulate = gated('simulate', operations.simulate);
  const shell = { caller: 'ipc' } as const;
  handleOrReject('debug:check', (appId, options) => runDebugCheck(appId, options, shell));
  handleOrReject('debug:inspect', (appId, options) => runDebugInspect(appId, options, shell));
  handleOrReject('debug:simulate', (appId, request) => runDebugSimulate(appId, request, shell));
  handleOrReject('debug:preview', operations.preview);
  handleOrReject('debug:doc', operations.doc);
  handleOrReject('debug:fetch_ref', operations.fetchRef);
  handleOrReject('debug:session', (request) => orFailure(() => manageRuns(request)));
  handleOrReject('debug:baseline', (request) => orFailure(() => manageBaselines(request)));
}

/** Adds the rate limit and the audit line to an operation. */
function gated<Options, Reply extends AuditedReply>(
  channel: LimitedChannel,
  operation: (appId: string, options: Options) => Promise<Reply>,
) {
  return async (appId: string, options: Options, caller: DebugCaller) => {
    const refusal = operations.isValidAppId(appId) ? checkRateLimit(channel, appId) : undefined;
    const reply = refusal ?? (await operation(appId, options));
    recordDebugAudit(appId, channel, { ...caller, options, reply });
    return reply;
  };
}

function manageRuns(request: DebugSessionRequest | undefined): DebugSessionReply {
  const { action, runId, olderThanMs = 0 } = request ?? {};
  switch (action) {
    case 'create':
      return { ok: true, ...createRun() };
    case 'close': {
      operations.requireRunId(runId);
      const existed = hasRun(runId);
      disposeRunStore(runId);
      return { ok: true, closed: runId, existed };
    }
    case 'list':
      return { ok: true, runs: listRuns() };
    case 'prune': {
      const isAge = Number.isFinite(olderThanMs) && olderThanMs > 0;
      return { ok: true, deleted: pruneExpiredRuns(isAge ? olderThanMs : undefined) };
    }
    default:
      throw unknownAction(action, 'create | close | list | prune');
  }
}

function manageBaselines(request: DebugBaselineRequest | undefined): DebugBaselineReply {
  const { action, runId } = request ?? {};
  if (action === 'list') {
    return {
      ok: true,
      baselines: listRuns().flatMap(({ baseline, ...run }) => (baseline ? [run] : [])),
    };
  }
  if (action !== 'reset') throw unknownAction(action, 'reset | list');
  operations.requireRunId(runId);
  return { ok: true, reset: resetBaseline(runId), runId };
}

function unknownAction(action: unknown, known: string): Error {
  return operations.invalid(
    typeof action === 'string' ? `Unknown action: ${action}` : `action is required: ${known}`,
  );
}
