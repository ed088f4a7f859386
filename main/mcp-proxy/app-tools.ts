// The one way to an app's tools: a call goes to the app's server if it ships one, else to its page.
// Consent is the caller's concern.
import { randomUUID } from 'node:crypto';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import type { ToolCallFailure, ToolCallResult } from '../../contracts/ipc/app-tools.ts';
import {
  type InvokeEnvelope,
  type InvokeResponse,
  invokeFailure,
} from '../../contracts/mcp/invoke.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { RUNS_PROGRAMS } from '../app-access/answers.ts';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { getShadowEntry, setProcessState } from '../app-index/shadow-registry.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { requireConsent } from '../app-views/require-consent.ts';
import { bridgeProxyDispatch, findReadyPage, REPLY_TIMEOUT_MS } from './bridge-proxy.ts';
import { errAppBroken, errAppNotFound, invokeResponseToLegacy, REFUSED } from './errors.ts';
import { getSandboxHeartbeatBroker } from './heartbeat-broker.ts';
import { DEFAULT_CALL_TIMEOUT_MS, McpServerManager } from './server-manager.ts';
import type { KivoIpcPayload } from './stdout-routing.ts';
import { findServerEntry } from './tool-declarations.ts';

let manager: McpServerManager | undefined;
/** Warned about once, not for each message. */
const appsWithoutTarget = new Set<string>();

export function getMcpServerManager(): McpServerManager {
  manager ??= new McpServerManager({
    findEntry,
    broker: getSandboxHeartbeatBroker(),
    onKivoIpc: routeKivoIpc,
    onState: setProcessState,
    initTimeoutMs: Number(process.env.KIVOSTRELL_MCP_INIT_TIMEOUT_MS) || 5000,
  });
  return manager;
}

/** Never rejects. An abort ends the wait; a tool that has started runs on. */
export async function invokeAppTool(
  appId: string,
  envelope: InvokeEnvelope,
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<InvokeResponse> {
  const { invokeId } = envelope;
  if (signal?.aborted) return invokeFailure(invokeId, 'HANDLER_TIMEOUT', 'aborted before send');
  const aborted = Promise.withResolvers<InvokeResponse>();
  const onAbort = () =>
    aborted.resolve(invokeFailure(invokeId, 'HANDLER_TIMEOUT', 'aborted by caller'));
  signal?.addEventListener('abort', onAbort);
  const answer = async () =>
    (await mayUseServer(appId))
      ? getMcpServerManager().callToolEnveloped(appId, envelope, timeoutMs)
      : bridgeProxyDispatch(appId, envelope, signal, timeoutMs);
  try {
    return await Promise.race([answer(), aborted.promise]);
  } catch (error) {
    const message = messageOf(error);
    if (!(error instanceof BridgeError)) return invokeFailure(invokeId, 'SANDBOX_CRASHED', message);
    return { invokeId, state: 'error', error: { code: REFUSED, message } };
  } finally {
    signal?.removeEventListener('abort', onAbort);
  }
}

/** `invokeAppTool` for an installed app, with the errors of the MCP channel. */
export async function callTool(
  appId: string,
  toolName: string,
  args: object,
  timeoutMs?: number,
): Promise<ToolCallResult> {
  if (!getShadowEntry(appId)) return errAppNotFound(appId);
  const limitMs =
    timeoutMs ?? ((await hasServer(appId)) ? DEFAULT_CALL_TIMEOUT_MS : REPLY_TIMEOUT_MS);
  const envelope = { invokeId: randomUUID(), toolName, args, timestamp: Date.now() };
  const response = await invokeAppTool(appId, envelope, undefined, limitMs);
  return invokeResponseToLegacy(appId, toolName, response, limitMs);
}

/** Starts or wakes the app's server, or loads its page. */
export async function ensureReady(appId: string): Promise<{ ok: true } | ToolCallFailure> {
  if (!getShadowEntry(appId)) return errAppNotFound(appId);
  try {
    if (await mayUseServer(appId)) await getMcpServerManager().ensureReady(appId);
    else if (!(await findReadyPage(appId))) return errAppBroken(appId, 'the page did not load');
    return { ok: true };
  } catch (error) {
    return errAppBroken(appId, messageOf(error));
  }
}

/** False without a server. It runs with the user's rights: throws a `BridgeError` if they refuse that. */
async function mayUseServer(appId: string): Promise<boolean> {
  if (!(await hasServer(appId))) return false;
  const late = Promise.withResolvers<never>();
  const giveUp = () => late.reject(new BridgeError('PERMISSION_DENIED', unanswered));
  const timer = setTimeout(giveUp, REPLY_TIMEOUT_MS);
  // The question stays, and its answer is stored.
  const consent = requireConsent({ appId }, RUNS_PROGRAMS);
  await Promise.race([consent, late.promise]).finally(() => clearTimeout(timer));
  return true;
}

/** The user may be on the phone, or asleep while a task is due. */
const unanswered =
  'Not done: the user is asked at the desktop whether this app may run programs, and has not answered yet. Tell them, and call again after a yes.';

/** The script is also missing while a merge moves the app's folders; the lock waits that out. */
async function hasServer(appId: string): Promise<boolean> {
  return Boolean(
    findEntry(appId) ?? (await withContainerLock(appId, async () => findEntry(appId))),
  );
}

function findEntry(appId: string) {
  return getShadowEntry(appId) && findServerEntry(resolveActiveDir(appId));
}

/** The page receives it as a `kivostrell:event` named `kivo-ipc:<ch>`. */
function routeKivoIpc(appId: string, payload: KivoIpcPayload): void {
  if (getAppViewManager()?.sendEvent(appId, `kivo-ipc:${payload.ch}`, payload)) {
    appsWithoutTarget.delete(appId);
  } else if (!appsWithoutTarget.has(appId)) {
    appsWithoutTarget.add(appId);
    console.warn(`[kivoagent-channel] kivo-ipc no target for app_id=${appId}, dropping`);
  }
}
