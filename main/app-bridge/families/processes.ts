// Programs that an app runs. They belong to the app's view or frame and survive a reload of its page.
import { processActions } from '../../../contracts/app-bridge/actions/processes.ts';
import type { ActionPayload } from '../../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import type { StreamEvent } from '../../../contracts/app-bridge/page-messages.ts';
import type { KivoManifestV2 } from '../../../contracts/manifest/types.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getAppViewManager } from '../../app-views/current-manager.ts';
import { findReadyFramedPage } from '../../app-views/framed-pages.ts';
import { AppProcesses, type SendEvent, STOP_GRACE_MS } from '../../host-process/app-processes.ts';
import type { Launch } from '../../host-process/launch.ts';
import {
  endAppProcesses,
  processesByApp,
  whenEarlierProcessesEnded,
} from '../../host-process/open-apps.ts';
import { ProgramError } from '../../host-process/program-error.ts';
import type { Caller } from '../../ipc/registry.ts';
import { appendSandboxRuntimeTrace } from '../../logs/sandbox-trace.ts';
import { type BridgeCall, defineFamily } from '../family.ts';

const defaultTimeoutMs = 120_000;

export const processFamily = defineFamily(processActions, {
  'host.process.spawn': runProgram,
  'shell.exec': runCommandLine,
  'host.process.runtime.ensure': ({ command, timeoutMs }, call) =>
    starting('host.process.runtime.ensure', command, call, async ({ app, processes }) => {
      const { resolveProgram } = await import('../../host-process/app-programs.ts');
      const limit = timeoutMs ? [AbortSignal.timeout(Math.ceil(timeoutMs))] : [];
      const signal = AbortSignal.any([processes.signal, ...limit]);
      const { source } = await resolveProgram(app, command, { installs: 'all', signal });
      return { ok: true as const, source };
    }),

  'host.process.stream.spawn': async (request, call) => ({
    ok: true,
    threadId: (await startStream(request, call)).threadId,
  }),
  'host.process.stream.send': async ({ threadId, data, closeAfterWrite }, { appId }) => ({
    ok: await requireRunning(appId, threadId).write(data, closeAfterWrite),
  }),
  'host.process.stream.abort': ({ threadId, signal, graceMs = STOP_GRACE_MS }, { appId }) =>
    requireRunning(appId, threadId).abort({ signal, graceMs }),
  'host.process.stream.replay': ({ threadId }, { appId }) => ({
    ok: true,
    events: processesByApp.get(appId)?.findStream(threadId)?.replay() ?? [],
  }),

  'host.process.daemon.spawn': startDaemon,
  'host.process.daemon.kill': async ({ daemonId }, { appId }) => ({
    ok: true,
    killed: (await processesByApp.get(appId)?.killDaemon(daemonId)) ?? false,
  }),
});

function runProgram(request: ActionPayload<'host.process.spawn'>, call: BridgeCall) {
  const action = 'host.process.spawn';
  const startedAt = Date.now();
  return starting(action, request.command, call, async ({ app, processes, prepareLaunch }) => {
    const launch = await prepareLaunch(app, request, { signal: processes.signal });
    const result = await processes.run(launch, request.timeout || defaultTimeoutMs);
    appendSandboxRuntimeTrace(call.appId, 'host_process', action, result.ok ? 'ok' : 'error', {
      command: request.command,
      resolvedCommand: launch.command,
      args: launch.args.slice(0, 50).map((arg) => arg.slice(0, 200)),
      cwd: launch.cwd,
      durationMs: Date.now() - startedAt,
      exitCode: result.exitCode,
      stderrTail: result.stderr.slice(-1000),
    });
    return result;
  });
}

function runCommandLine(request: ActionPayload<'shell.exec'>, call: BridgeCall) {
  const shell =
    process.platform === 'win32'
      ? { command: 'cmd', args: ['/d', '/c', request.command] }
      : { command: 'sh', args: ['-c', request.command] };
  return runProgram({ ...request, ...shell }, call);
}

/** `onEvent` hears what the page is sent. */
export function startStream(
  { stdin, ttlMs, ...request }: ActionPayload<'host.process.stream.spawn'>,
  call: BridgeCall,
  { onEvent, launch: given }: { onEvent?: (event: StreamEvent) => void; launch?: Launch } = {},
) {
  return starting('host.process.stream.spawn', request.command, call, async (start) => {
    const launch = given ?? (await start.prepareLaunch(start.app, request, { installs: 'none' }));
    const send: SendEvent = (name, event) => {
      onEvent?.(event as StreamEvent);
      start.send(name, event);
    };
    const stream = start.processes.startStream(launch, send, ttlMs);
    if (stdin) void stream.write(stdin.data, stdin.closeAfterWrite);
    return stream;
  });
}

function startDaemon(request: ActionPayload<'host.process.daemon.spawn'>, call: BridgeCall) {
  const { appId } = call;
  return starting('host.process.daemon.spawn', request.command, call, async (start) => {
    const { app, processes, prepareLaunch, send } = start;
    const launch = await prepareLaunch(app, request, { signal: processes.signal });
    const ready = (app.manifest as KivoManifestV2).process_lifecycle?.ready_condition;
    const daemon = await processes.startDaemon(`${appId}:${request.command}`, launch, send, ready);
    return { ok: true as const, ...daemon };
  });
}

/** Runs the work of an action that resolves a program, and traces its failure. */
async function starting<T>(
  action: string,
  command: string,
  call: BridgeCall,
  work: (start: Awaited<ReturnType<typeof prepareStart>>) => Promise<T>,
): Promise<T> {
  try {
    return await work(await prepareStart(call));
  } catch (error) {
    const failure = toBridgeError(error);
    const detail = { command, errorCode: failure.code, message: failure.message.slice(0, 1000) };
    appendSandboxRuntimeTrace(call.appId, 'host_process', action, 'error', detail);
    throw failure;
  }
}

async function prepareStart(call: BridgeCall) {
  const { appId, frame } = call;
  // Before the first wait, so that a view that closes meanwhile ends these very processes.
  const processes = processesOf(call);
  const [{ readDeclaringApp }, { prepareLaunch }] = await Promise.all([
    import('../../host-process/app-programs.ts'),
    import('../../host-process/launch.ts'),
    whenEarlierProcessesEnded(appId),
  ]);
  const send: SendEvent = (event, data) => {
    if (frame.send('kivo:event', { event, data }) || processes.signal.aborted) return;
    getAppViewManager()?.sendEvent(appId, event, data);
  };
  return { processes, app: readDeclaringApp(appId), prepareLaunch, send };
}

function processesOf({ appId, frame }: BridgeCall): AppProcesses {
  if (!frame.isAlive()) throw new Error('The app has been closed');
  const existing = processesByApp.get(appId);
  if (existing) return existing;
  const processes = new AppProcesses(appId);
  processesByApp.set(appId, processes);
  if (!hasView(appId)) void endWithPages(appId, frame);
  return processes;
}

const hasView = (appId: string) => getAppViewManager()?.getViewEntry(appId) !== undefined;

/** For the pages of a frame and for a hidden test page, which have no view whose end would stop them. */
async function endWithPages(appId: string, frame: Caller): Promise<void> {
  for (let page: Caller | undefined = frame; page; page = await findReadyFramedPage(appId)) {
    const gone = Promise.withResolvers<void>();
    if (page.isAlive()) page.onGone(gone.resolve);
    else gone.resolve();
    await gone.promise;
  }
  if (!hasView(appId)) await endAppProcesses(appId);
}

function requireRunning(appId: string, threadId: string) {
  const stream = processesByApp.get(appId)?.findStream(threadId);
  if (!stream?.isRunning) throw new BridgeError('NOT_FOUND', 'No such thread is running');
  return stream;
}

function toBridgeError(error: unknown): BridgeError {
  if (error instanceof BridgeError) return error;
  if (!(error instanceof ProgramError)) return new BridgeError('PROCESS_ERROR', messageOf(error));
  const { code, message, installHint } = error;
  const codes = {
    NOT_DECLARED: 'PERMISSION_DENIED',
    NOT_FOUND: 'NOT_FOUND',
    INSTALL_REQUIRED: 'INSTALL_REQUIRED',
    SIDECAR_MISSING: 'NOT_FOUND',
    INVALID_MANIFEST: 'PROCESS_ERROR',
  } as const;
  return new BridgeError(codes[code], installHint ? `${message} (${installHint})` : message);
}
