// What the rest of the main process knows of the agent engine.
import type { KivoAgentEngine, ToolRouter } from '@kivostrell/kivoagent';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { pushToShell } from '../ipc/push.ts';
import { handle, handleFrom, handleOrReject } from '../ipc/registry.ts';
import { registerCommandApprovalIPC } from './command-approval.ts';
import { createEngine, getKivoAgentModule } from './engine-factory.ts';
import { EngineHost } from './engine-host.ts';
import { registerEngineSessions } from './engine-sessions.ts';
import { messageOf } from './engine-status.ts';
import { readImages, sniffImage } from './image-ingress.ts';
import { publicEnvModelConfig, validateKivoAgentConfigPatch } from './model-route.ts';
import { endAllTrees } from './process-tree.ts';
import { wrapEngineForSdkRunScope } from './run-scope.ts';
import { abortRunsOf, runForShell } from './shell-runs.ts';
import { findUpload, storeUpload } from './uploads.ts';
import { undoRunsOfLastProcess } from './writing-run.ts';

let host: EngineHost | undefined;

function getEngineHost(): EngineHost {
  host ??= new EngineHost({
    createEngine,
    onStatus: (status) => pushToShell('kivoagent:status-changed', status),
  });
  return host;
}

/** The live engine. Ask at the moment of use: a new route makes a new one. */
export const getKivoAgentEngine = (): KivoAgentEngine | undefined => getEngineHost().engine;

/** Waits for an engine whose runs know their own scope. Nothing comes when the engine was ended. */
export async function whenKivoAgentEngineReady(): Promise<KivoAgentEngine | undefined> {
  const engine = await getEngineHost().whenReady();
  return engine && wrapEngineForSdkRunScope(engine);
}

export const setKivoAgentExternalToolRouter = (router: ToolRouter | undefined): void =>
  getEngineHost().setToolRouter('external', router);

export const setFeishuToolRouter = (router: ToolRouter | undefined): void =>
  getEngineHost().setToolRouter('feishu', router);

/** Resolves when the engine has released its databases and all its programs have ended. */
export function disposeKivoAgent(): Promise<void> {
  endAllTrees();
  return getEngineHost().close();
}

/** The live model route with its key, for model calls of this process only. */
export function getLlmConfig(): StartConfig | undefined {
  const config = getKivoAgentEngine()?.getConfig();
  if (!config?.apiKey) return undefined;
  const { provider, apiKey, model, baseUrl, protocol, endpointPath } = config;
  return {
    provider,
    apiKey,
    model,
    ...(baseUrl && { baseUrl }),
    ...(protocol && { protocol }),
    ...(endpointPath && { endpointPath }),
  };
}

export function emitAppEvent(event: {
  appId: string;
  [field: string]: unknown;
}): { ok: true; eventId: string } | { ok: false; error: string } {
  const engine = getKivoAgentEngine();
  if (!engine) return { ok: false, error: 'Engine not running' };
  try {
    return { ok: true, eventId: engine.emitEvent(event) };
  } catch (error) {
    return { ok: false, error: messageOf(error) || 'emit failed' };
  }
}

export function registerKivoAgentIPC(): void {
  void undoRunsOfLastProcess();
  registerEngineSessions(getKivoAgentEngine);
  registerCommandApprovalIPC();
  registerUploads();

  handle('kivoagent:start', async (config) => {
    await getEngineHost().start(config);
    return { ok: true };
  });
  handle('kivoagent:dispose', async () => {
    await getEngineHost().dispose();
    return { ok: true };
  });
  handleOrReject('kivoagent:get-status', () => getEngineHost().getStatus());
  handleOrReject('kivoagent:get-env-model-config', () => publicEnvModelConfig() ?? null);
  handleOrReject('kivoagent:get-runtime-metadata', readRuntimeMetadata);
  handle('kivoagent:configure', (patch) =>
    patchConfig(patch, 'Engine not started. Call kivoagent:start first.'),
  );
  handle('kivoagent:set-config', (patch) => patchConfig(patch, 'Engine not started'));

  handleFrom('kivoagent:run', ['shell'], async (caller, request) => {
    const engine = getKivoAgentEngine();
    if (!engine) throw new Error('Engine not started');
    try {
      await runForShell(engine, caller, request, (event) => pushToShell('kivoagent:event', event));
    } finally {
      getEngineHost().pushStatus();
    }
  });
  handleFrom('kivoagent:abort', ['shell'], abortRunsOf);
  handle('kivoagent:confirm-action', (toolCallId, approved) => {
    const engine = getKivoAgentEngine();
    if (!engine) throw new Error('Engine not started');
    engine.confirmAction(toolCallId, approved);
    return { ok: true };
  });
}

function registerUploads(): void {
  handle('kivoagent:upload-file', async (fileName, content) => ({
    ok: true,
    ...(await storeUpload(fileName, content)),
  }));
  handle('kivoagent:find-uploaded-file', async (fileName, sizeBytes) => ({
    ok: true,
    ...(await findUpload(fileName, sizeBytes)),
  }));
  handleOrReject('kivostrell:image-sniff', sniffImage);
  handleOrReject('kivostrell:image-to-base64', readImages);
}

function patchConfig(patch: Partial<StartConfig>, notStarted: string): { ok: true } {
  const engine = getKivoAgentEngine();
  if (!engine) throw new Error(notStarted);
  const refusal = validateKivoAgentConfigPatch(engine.getConfig(), patch);
  if (refusal) throw new Error(refusal);
  engine.setConfig(patch);
  return { ok: true };
}

async function readRuntimeMetadata() {
  const config = getKivoAgentEngine()?.getConfig();
  const model = config?.model.trim();
  if (!config || !model) return null;
  const { getContextLength, getEffectiveMaxTokens } = await getKivoAgentModule();
  return {
    provider: config.provider,
    model,
    maxContextTokens: config.maxContextTokens,
    // Providers cap the same model differently, so the address counts too.
    modelContextTokens: getContextLength(model, undefined, config.baseUrl),
    maxOutputTokens: getEffectiveMaxTokens(model, undefined, config.baseUrl),
  };
}
