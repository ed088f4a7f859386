// Starts a planned run, and leads it to the phase that its request asks for.
import { lookup } from 'node:dns/promises';
import { findProxyDispatcher } from '@kivostrell/kivoagent/model/proxy';
import { messageOf } from '../../contracts/message-of.ts';
import { chooseApiKey, endpointOf } from '../model-proxy/request-route.ts';
import { classifyEditPlanRequirement } from '../plans/draft-plan.ts';
import type { RunEventStream } from '../runs/run-event-stream.ts';
import { hashRunConfig, type RunPatch } from '../runs/run-store.ts';
import { withinTime } from '../runs/within-time.ts';
import type { ServerContext } from '../server/context.ts';
import { conflict } from '../server/requests.ts';
import { execute } from './execute.ts';
import { draftPlan, findPlanRefusal, revisePlan } from './plan-phase.ts';
import { type PlannedOrder, PlannedRun } from './run.ts';
import { formatSdkErrorMessage } from './texts.ts';

const TAKEOVER_MS = 10_000;

/**
 * Answers with the run's events. The run goes on without a reader. A repeated request gets the
 * events of the first; another one with its run id takes the place of a live run.
 */
export async function startPlannedRun(
  server: ServerContext,
  order: PlannedOrder,
): Promise<Response> {
  const { runId, appId, cwd, prompt, task, existingApp } = order;
  const requestHash = hashRunConfig([appId, prompt, JSON.stringify(task), `${existingApp}`]);
  const record: RunPatch = {
    requestHash,
    status: 'running',
    op: order.existingApp ? 'update' : 'create',
    runtimeMode: 'sdk',
    appId,
    draftAppId: appId,
    targetAppId: server.installedApps.getInstalledAppReference(appId)?.appId,
    workspaceDir: cwd,
    cwd,
  };
  const known = server.streams.readSettledRun(runId)?.requestHash;
  if (known && known !== requestHash) {
    await endLiveRun(server, runId);
    const stream = server.streams.takeOver(runId, record);
    const earlierSeq = stream.lastSeq;
    begin(server, order, stream);
    return stream.subscribe(earlierSeq);
  }
  const { stream, isNew } = server.streams.start(runId, record);
  if (isNew) begin(server, order, stream);
  return stream.subscribe(0);
}

async function endLiveRun({ streams, registry }: ServerContext, runId: string): Promise<void> {
  const live = streams.get(runId);
  if (!live || live.isClosed) throw conflict('this runId belongs to a run that has ended');
  registry.activeRuns.get(runId)?.abort('superseded by another request');
  await withinTime(live.closed, TAKEOVER_MS);
  if (!live.isClosed) throw conflict('the run with this runId does not end');
}

function begin(server: ServerContext, order: PlannedOrder, stream: RunEventStream): void {
  // Before the run supersedes another: a repeated request must not stop the execution under way.
  const refusal = findPlanRefusal(server, order);
  if (refusal) {
    stream.append('error', refusal);
    return;
  }
  const run = new PlannedRun(server, order, stream);
  perform(run).catch((error) => {
    if (run.signal.aborted) return;
    const detail = run.mask(messageOf(error));
    console.error(`[chat] run failed ${run.ids}: ${detail}`);
    run.fail(formatSdkErrorMessage(error, run.t), {
      reason: 'run_failed',
      detail: detail.slice(0, 2000),
    });
  });
}

async function perform(run: PlannedRun): Promise<void> {
  const { server, order } = run;
  const { task, route } = order;
  // Only an outside agent can have a login of its own.
  if (server.config.agent === 'own' && !chooseApiKey(route)) {
    throw new Error('missing ANTHROPIC_API_KEY (env or body.apiKey)');
  }
  const endpoint = new URL(endpointOf(route));
  if (await isUnknownHost(endpoint)) {
    return run.fail(run.t('run.hostNotFound', { host: endpoint.hostname }), {
      reason: 'dns_precheck_failed',
    });
  }
  run.signal.throwIfAborted();

  // Again, since the plan may have changed meanwhile. No `await` follows before the token is used.
  const refusal = findPlanRefusal(server, order);
  if (refusal) return run.send('error', refusal);
  switch (task.kind) {
    case 'plan':
      return draftPlan(run);
    case 'revise':
      return revisePlan(run, task);
    case 'execute':
      return execute(run, server.plans.markExecutionStarted(task.planId, order.runId));
    case 'edit': {
      const { reason } = classifyEditPlanRequirement();
      run.send('plan_event', { type: 'plan_skipped', planSkippedReason: reason });
      return execute(run, null);
    }
  }
}

/** Without this check, a mistyped address costs the plan's token and a minute of retries. */
async function isUnknownHost(endpoint: URL): Promise<boolean> {
  const host = endpoint.hostname;
  // A proxy resolves names itself.
  if (host.startsWith('[') || (await findProxyDispatcher(endpoint))) return false;
  return lookup(host).then(
    () => false,
    () => true,
  );
}
