// Stands the agent host up on the program's one engine.
import { randomUUID } from 'node:crypto';
import { AgentHost, type AgentHostOptions } from '@kivostrell/agent-sdk/host';
import { agentActions } from '../../contracts/app-bridge/actions/agent.ts';
import { readExportedTools } from '../../contracts/manifest/app-agent.ts';
import { isRecord } from '../../contracts/records.ts';
import { authorize, findRightToConfirm } from '../app-bridge/app-rights.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { requireConsent } from '../app-views/require-consent.ts';
import { setKivoAgentExternalToolRouter } from '../engine-bridge/engine-bridge.ts';
import { invokeAppTool } from '../mcp-proxy/entry.ts';
import { attachmentTools } from './attachment-tools.ts';
import { agentHostPorts } from './ports.ts';
import { runSession } from './session-run.ts';
import { loadTranscript, saveTranscript } from './transcripts.ts';

const SDK_APP_EVENT_WINDOW_SIZE = 256;
const SDK_APP_STALL_TIMEOUT_MS = 60_000;
const SDK_APP_TOOL_TIMEOUT_MS = 120_000;

const readManifest = (appId: string) => readServedManifest(resolveActiveDir(appId));

export function setupAgentHost(): AgentHost {
  const host = new AgentHost({
    checkAccess,
    run: runSession,
    async listHostTools(session, tools) {
      const providers = [attachmentTools, ...agentHostPorts.toolProviders];
      return (await Promise.all(providers.map((provide) => provide(session, tools)))).flat();
    },
    exportedTools,
    transcripts: { load: loadTranscript, save: saveTranscript },
    toolTimeoutMs: SDK_APP_TOOL_TIMEOUT_MS,
    windowSize: SDK_APP_EVENT_WINDOW_SIZE,
    stallTimeoutMs: SDK_APP_STALL_TIMEOUT_MS,
  });
  setKivoAgentExternalToolRouter(host.toolRouter);
  return host;
}

/** An app's own page needs the same right as for a single turn through the bridge. */
const checkAccess: AgentHostOptions['checkAccess'] = async (appId, owner) => {
  if (owner !== 'app') return;
  const [action, definition] = ['kivoagent.chat', agentActions['kivoagent.chat']] as const;
  const right = findRightToConfirm(action, definition, authorize(appId, action, definition));
  if (right) await requireConsent({ appId }, right);
};

const exportedTools: AgentHostOptions['exportedTools'] = {
  has: (appId, name) => readExportedTools(readManifest(appId)).some((tool) => tool.name === name),
  async invoke(appId, toolName, args, signal) {
    const envelope = { invokeId: randomUUID(), toolName, args, timestamp: Date.now() };
    const { state, result, error } = await invokeAppTool(appId, envelope, signal);
    if (state !== 'ok') return { ok: false, error: error?.message ?? 'The app gave no answer.' };
    if (!isRecord(result) || typeof result.ok !== 'boolean') return { ok: true, data: result };
    if (!result.ok) return { ok: false, error: String(result.error ?? `${toolName} failed.`) };
    return { ok: true, data: 'data' in result ? result.data : result };
  },
};
