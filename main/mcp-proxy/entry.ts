import type { InvokeEnvelope, InvokeResponse } from '../../contracts/mcp/invoke.ts';
import type { ApprovalStore } from '../app-access/ports.ts';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import { appTools } from './engine-transports.ts';
import { getSandboxHeartbeatBroker } from './heartbeat-broker.ts';
import { getDesktopInlineConfirmHandle } from './inline-confirm.ts';
import { hasRunningCalls } from './page-activity.ts';
import { registerShellChannels } from './shell-channels.ts';
import { getToolGrants } from './tool-grants.ts';

export { createEngineTransports } from './engine-transports.ts';
export { buildToolErrors } from './page/tool-errors.ts';

/** Undefined until the first tool call. */
const findServerManager = () => appTools.current?.getMcpServerManager();

export function start(): Disposer {
  registerShellChannels();
  const channels = ['mcp:tool:call', 'mcp:tool:abort', 'mcp:server:ensure_ready'] as const;
  registerOnFirstUse([...channels, 'kivostrell:agent:invoke-tool:reply'], async () => {
    await appTools.load();
    (await import('./tool-channels.ts')).initKivoAgentChannel();
  });
  return () => {
    getDesktopInlineConfirmHandle().abortAllPending('engine_disposed');
    return findServerManager()?.shutdownAll();
  };
}

/**
 * Calls a tool by its bare name, in the app's server or its page, which is started if need be. Asks
 * for no consent and never rejects.
 */
export async function invokeAppTool(
  appId: string,
  envelope: InvokeEnvelope,
  signal?: AbortSignal,
): Promise<InvokeResponse> {
  return (await appTools.load()).invokeAppTool(appId, envelope, signal);
}

/** Answers a JSON-RPC request of an outside MCP client to the app's public tools. */
export async function answerOutsideClient(
  appId: string,
  request: Record<string, unknown>,
  signal: AbortSignal,
) {
  await appTools.load();
  return (await import('./public-tools.ts')).answerOutsideClient(appId, request, signal);
}

/** A running call keeps the view from hibernating, and the shell hears of a crashed page. */
export const createViewCompanion: CreateViewCompanion = (entry) => ({
  isBusy: () => hasRunningCalls(entry),
  ...getSandboxHeartbeatBroker().attachPage(entry),
});

/** The app's server outlives a view that is hibernated or rebuilt. */
export const endServerOfClosedApp = (appId: string): void =>
  findServerManager()?.shutdownWhenIdle(appId);

/** For an app that may no longer run programs. */
export const endServer = (appId: string) => findServerManager()?.shutdown(appId);

export const toolApprovals: ApprovalStore = {
  list: async (appId) => getToolGrants().list(appId),
  withdraw: (appId, id) => getToolGrants().withdraw(appId, id),
};

/** For an app that is being deleted. */
export async function removeAppTools(appId: string): Promise<void> {
  getDesktopInlineConfirmHandle().abortAllPending('app_deleted', appId);
  getToolGrants().withdraw(appId);
  await endServer(appId);
}
