// One chat message of the shell is one run of the engine, whose events go to every frame.
import type { KivoAgentEngine, KivoAgentEvent, TextSource } from '@kivostrell/kivoagent';
import type { Interruption } from '@kivostrell/kivoagent/events';
import { randomSuffix } from '@kivostrell/node-kit/atomic-write';
import { MAX_EVENTS } from '../../../contracts/engine/limits.ts';
import { KIVOAGENT_OPS } from '../../../contracts/engine/vocabulary.ts';
import type { KivoAgentRunRequest, RoutedAgentEvent } from '../../../contracts/ipc/engine.ts';
import { isOneOf } from '../../../contracts/records.ts';
import type { Caller } from '../../ipc/registry.ts';
import { isFromOthers, loadsTexts } from '../app-data-provider.ts';
import { EventForwarder } from './event-forwarder.ts';
import { runWithUndo } from './run-with-undo.ts';

interface ShellRun {
  runId: string | undefined;
  caller: Caller;
  stop: AbortController;
  /** All events sent so far, for replay after a page reload. */
  emitted: RoutedAgentEvent[];
  over: Promise<void>;
}
const liveRuns = new Set<ShellRun>();
/** Kept because a run may end while its page is reloading. */
let lastEnded: ShellRun | undefined;

/** Resolves when the run is over; throws if it could not start or was cut off by an error. */
export async function runForShell(
  engine: KivoAgentEngine,
  caller: Caller,
  request: KivoAgentRunRequest,
  send: (event: RoutedAgentEvent) => void,
): Promise<void> {
  const stop = new AbortController();
  const emitted: RoutedAgentEvent[] = [];
  const over = run(engine, request, stop, (event) => {
    emitted.push(event);
    send(event);
  });
  const live: ShellRun = { runId: request.runId, caller, stop, emitted, over };
  liveRuns.add(live);
  try {
    await over;
  } finally {
    liveRuns.delete(live);
    lastEnded = live;
  }
}

/** Replays a run's events to a reloaded page, and resolves or throws as the run itself does. */
export async function rejoinRun(caller: Caller, runId: string): Promise<void> {
  const joined = [...liveRuns, lastEnded].find((one) => one?.runId === runId);
  if (!joined) throw new Error(`RUN_GONE: nothing is known of run ${runId}`);
  joined.caller = caller;
  for (const event of joined.emitted) caller.send('kivoagent:event', event);
  await joined.over;
}

/** Aborts the runs started by this frame or by frames that no longer exist. */
export function abortRunsOf(caller: Caller, cause?: Interruption): void {
  for (const { caller: starter, stop } of liveRuns) {
    if (starter.frameId === caller.frameId || !starter.isAlive()) stop.abort(cause);
  }
}

async function run(
  engine: KivoAgentEngine,
  request: KivoAgentRunRequest,
  stop: AbortController,
  send: (event: RoutedAgentEvent) => void,
): Promise<void> {
  const op = isOneOf(KIVOAGENT_OPS, request.op) ? request.op : 'chat';
  const runId = request.runId || `${Date.now().toString(36)}-${randomSuffix()}`;
  const forwarder = new EventForwarder(
    {
      runId: request.runId ?? null,
      routeAgentId: request.routeAgentId ?? null,
      routeAppId: request.appId,
      routeOp: op,
    },
    send,
  );
  try {
    for await (const event of runWithUndo(
      engine,
      {
        ...request,
        op,
        runId,
        canConfirm: !request.isUnattended,
        ...(request.holdsAppText && { heldText: [sourceOfText(request)] }),
      },
      stop,
      request.kind ?? 'request',
    )) {
      logEvent(event);
      forwarder.forward(event);
      if (event.type === 'run_ended' || forwarder.count < MAX_EVENTS) continue;
      console.warn(`[kivoagent] Safety valve: ${MAX_EVENTS} events reached, aborting run`);
      stop.abort();
      forwarder.forward({
        type: 'error',
        error: 'Response too long — stopped to prevent flooding',
        code: 'engine_error',
        recoverable: true,
      });
      break;
    }
  } finally {
    forwarder.flush();
  }
}

/**
 * A repair gets the errors of its app, and has to run programs with nobody there to allow them. So those of the
 * user's own app count as its files do, unless it had been in use and may repeat what it has loaded.
 */
function sourceOfText({ appId, kind, isUnattended }: KivoAgentRunRequest): TextSource {
  const isOwn = isUnattended && !isFromOthers(appId);
  return isOwn && (kind === 'repair' || !loadsTexts(appId)) ? 'files' : 'outside';
}

function logEvent(event: KivoAgentEvent): void {
  if (event.type === 'delta' || event.type === 'thinking' || event.type === 'typing') return;
  const reason = 'reason' in event ? ` reason=${event.reason}` : '';
  const error = 'error' in event ? ` error=${event.error}` : '';
  console.log(`[kivoagent:run] ◆ ${event.type}${reason}${error}`);
}
