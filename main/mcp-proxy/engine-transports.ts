// How the agent engine finds and calls the tools of installed apps. Every engine start builds
// these, so the code behind them loads only with the first call.
import type {
  EngineOptions,
  InvokeTransport,
  McpIpcTransport,
  RecoveryEventLite,
} from '@kivostrell/kivoagent';
import { invokeFailure } from '../../contracts/mcp/invoke.ts';
import { listApps, toRegistryMessage } from '../app-index/registry-channels.ts';
import {
  getShadowEntry,
  listShadowEntries,
  type ShadowEvent,
  subscribe,
} from '../app-index/shadow-registry.ts';
import { lazy } from '../core/lazy.ts';
import { getSandboxHeartbeatBroker } from './heartbeat-broker.ts';
import { getDesktopInlineConfirmHandle } from './inline-confirm.ts';

export const appTools = lazy(() => import('./app-tools.ts'));

export function createEngineTransports(): Partial<EngineOptions> {
  return {
    invokeTransport,
    mcpIpcTransport,
    inlineConfirmHandle: getDesktopInlineConfirmHandle(),
    onMcpRecoveryEvent,
  };
}

const invokeTransport: InvokeTransport = {
  async sendInvoke(envelope, signal) {
    const installedIds = listShadowEntries().map(({ app_id }) => app_id);
    const target = splitToolName(envelope.toolName, installedIds);
    if (!target) {
      const message = `toolName "${envelope.toolName}" not namespaced as appId.toolName`;
      return invokeFailure(envelope.invokeId, 'SANDBOX_CRASHED', message);
    }
    const { invokeAppTool } = await appTools.load();
    return invokeAppTool(target.appId, { ...envelope, toolName: target.toolName }, signal);
  },
  onHeartbeat: (handler) =>
    getSandboxHeartbeatBroker().on(({ appId, state, ts }) => {
      if (state === 'alive') handler({ app_id: appId, timestamp: ts, in_flight: [] });
    }),
};

/** App ids contain dots, so the longest installed id that begins the name is the app's. */
export function splitToolName(name: string, installedIds: readonly string[]) {
  const [appId = name.slice(0, Math.max(name.indexOf('.'), 0))] = installedIds
    .filter((id) => name.startsWith(`${id}.`))
    .sort((one, other) => other.length - one.length);
  return appId ? { appId, toolName: name.slice(appId.length + 1) } : undefined;
}

const mcpIpcTransport: McpIpcTransport = {
  onEvent(handler) {
    const relay = (event: ShadowEvent) => {
      const message = toRegistryMessage(event);
      try {
        if (message) handler(message);
      } catch (error) {
        console.warn(`[mcp-ipc-transport] handler threw on ${event.kind}:`, error);
      }
    };
    // The engine also has to learn of the apps that were installed before it started.
    queueMicrotask(() => {
      for (const entry of listShadowEntries()) relay({ kind: 'installed', entry });
    });
    return subscribe(relay);
  },
  sendAppsList: async () => listApps(),
  async sendAppsGetTools({ app_id }) {
    const { registry_rev = 0, tools = [] } = getShadowEntry(app_id) ?? {};
    if (tools.length === 0) return { app_id, registry_rev, tools };
    const kindOf = (await import('./tool-declarations.ts')).readToolKinds(app_id);
    const withKinds = tools.map((tool) => ({ ...tool, kind: kindOf(tool.tool_name) }));
    return { app_id, registry_rev, tools: withKinds };
  },
  sendToolCall: async ({ app_id, tool_name, args }) =>
    (await appTools.load()).callTool(app_id, tool_name, args ?? {}),
  async sendServerEnsureReady({ app_id }) {
    const { ok } = await (await appTools.load()).ensureReady(app_id);
    return { state: ok ? 'ready' : 'failed' };
  },
  // Within one process there is no connection to lose or to close.
  onReconnect: () => () => {},
  close() {},
};

function onMcpRecoveryEvent(event: RecoveryEventLite): void {
  getSandboxHeartbeatBroker().notifyRecoveryEvent(event);
  if (event.kind !== 'fatal') return;
  const { reason, app_id } = event;
  const count = getDesktopInlineConfirmHandle().abortAllPending(`agent_fatal:${reason}`, app_id);
  if (count > 0) console.log(`[inline-confirm] abort ${count} pending on agent fatal (${reason})`);
}
