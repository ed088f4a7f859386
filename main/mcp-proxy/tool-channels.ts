// The channels on which pages call tools.
import { BRIDGE_INVOKE_TIMEOUT_MS } from '../../contracts/app-bridge/timeouts.ts';
import type {
  ServerEnsureReadyRequest,
  ServerEnsureReadyResponse,
  ToolCallOutcome,
  ToolCallRequest,
  ToolCallResult,
} from '../../contracts/ipc/app-tools.ts';
import { isValidEnvelope, makeEnvelope } from '../../contracts/ipc/mcp-envelope.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { isPreinstallProbeAppId } from '../app-home/app-paths.ts';
import { resolveRegisteredId } from '../app-index/shadow-registry.ts';
import { type Caller, handleFrom, receive } from '../ipc/registry.ts';
import { callTool, ensureReady } from './app-tools.ts';
import { callToolWithConsent } from './consented-call.ts';
import { desktopFailure } from './errors.ts';
import { receiveToolReply } from './framed-tools.ts';
import { abortStream, startStream } from './tool-streams.ts';

const pages = ['shell', 'app'] as const;
const badEnvelope = desktopFailure('E_PARAM', 'envelope v1 required');

export function initKivoAgentChannel(): void {
  handleFrom('mcp:tool:call', pages, async (caller, request) => {
    const outcome = await answerToolCall(caller, request);
    return { ...replyTo(request), channel: 'tool:call:response', ...outcome } as const;
  });
  handleFrom('mcp:server:ensure_ready', pages, answerEnsureReady);
  receive('mcp:tool:abort', (caller, request) => abortStream(caller, request?.id), pages);
  receive('kivostrell:agent:invoke-tool:reply', receiveToolReply, ['app']);
}

const replyTo = (request: { id?: unknown } | undefined) => ({
  ...makeEnvelope(),
  id: String(request?.id ?? 'unknown'),
});

async function answerToolCall(caller: Caller, request: ToolCallRequest): Promise<ToolCallOutcome> {
  if (!isValidEnvelope(request)) {
    console.warn('[kivoagent-channel] reject non-v1 envelope on tool:call');
    return badEnvelope;
  }
  if (!isText(request.app_id) || !isText(request.tool_name) || !isRecord(request.args ?? {})) {
    return desktopFailure('E_PARAM', 'app_id, tool_name and an object of args required');
  }
  if (request.options?.stream === true) {
    return startStream(caller, request.id, (signal) => callFor(caller, request, signal));
  }
  const gone = new AbortController();
  const stopWatching = caller.onGone(() => gone.abort());
  return callFor(caller, request, gone.signal).finally(stopWatching);
}

async function callFor(
  frame: Caller,
  { app_id, tool_name: toolName, args, timeout_ms }: ToolCallRequest,
  signal: AbortSignal,
): Promise<ToolCallResult> {
  const { appId: callerAppId } = frame;
  const appId = resolveRegisteredId(app_id);
  const hasLimit = typeof timeout_ms === 'number' && timeout_ms > 0;
  const timeoutMs = hasLimit ? Math.min(timeout_ms, BRIDGE_INVOKE_TIMEOUT_MS) : undefined;
  if (!callerAppId || callerAppId === appId)
    return callTool(appId, toolName, args ?? {}, timeoutMs);
  if (isPreinstallProbeAppId(callerAppId)) {
    return desktopFailure('E_DENIED', 'tools are not available before the app is installed');
  }
  const caller = { kind: 'app', appId: callerAppId } as const;
  return callToolWithConsent({
    appId,
    toolName,
    args: args ?? {},
    timeoutMs,
    caller,
    frame,
    signal,
  });
}

async function answerEnsureReady(
  _caller: Caller,
  request: ServerEnsureReadyRequest,
): Promise<ServerEnsureReadyResponse> {
  const start = Date.now();
  const app_id = String(request?.app_id ?? '');
  const outcome = isValidEnvelope(request) ? await ensureReady(app_id) : badEnvelope;
  const reply = { ...replyTo(request), channel: 'server:ensure_ready:response', app_id } as const;
  return outcome.ok
    ? { ...reply, state: 'ready', warmup_ms: Date.now() - start }
    : { ...reply, state: 'failed', error: outcome.error };
}
