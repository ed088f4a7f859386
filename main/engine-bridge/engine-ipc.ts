// The channels on which the shell reaches the agent engine.
import type { KivoAgentEngine } from '@kivostrell/kivoagent';
import type { RoutedAgentEvent, StartConfig } from '../../contracts/ipc/engine.ts';
import { isQuitting } from '../core/quitting.ts';
import { pushToShell } from '../ipc/push.ts';
import { handle, handleFrom, handleOrReject } from '../ipc/registry.ts';
import { registerAgentFiles } from './agent-files.ts';
import { registerAppDataIPC } from './app-data-channels.ts';
import { getEngineHost, getKivoAgentEngine, requireEngine } from './engine-bridge.ts';
import { getKivoAgentModule } from './engine-module.ts';
import { registerEngineSessions } from './engine-sessions.ts';
import { fetchModels } from './model-list.ts';
import { publicEnvModelConfig, validateKivoAgentConfigPatch } from './model-route.ts';
import { registerCommandApprovalIPC } from './programs/command-approval.ts';
import { abortRunsOf, rejoinRun, runForShell } from './runs/shell-runs.ts';
import { readImages, sniffImage } from './uploads/image-ingress.ts';
import { findUpload, storeUpload } from './uploads/uploads.ts';

export function registerKivoAgentIPC(): void {
  registerEngineSessions();
  registerCommandApprovalIPC();
  registerUploads();
  registerAgentFiles();
  registerAppDataIPC();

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
  handleOrReject('kivoagent:fetch-models', fetchModels);
  handle('kivoagent:configure', (patch) =>
    patchConfig(requireEngine('Engine not started. Call kivoagent:start first.'), patch),
  );
  handle('kivoagent:set-config', (patch) => patchConfig(requireEngine(), patch));

  handleFrom('kivoagent:run', ['shell'], async (caller, request) => {
    const engine = requireEngine();
    const send = (event: RoutedAgentEvent) => {
      if (!isQuitting()) pushToShell('kivoagent:event', event);
    };
    try {
      return await replyAtEnd(runForShell(engine, caller, request, send));
    } finally {
      getEngineHost().pushStatus();
    }
  });
  handleFrom('kivoagent:rejoin-run', ['shell'], (caller, runId) =>
    replyAtEnd(rejoinRun(caller, runId)),
  );
  handleFrom('kivoagent:abort', ['shell'], abortRunsOf);
  handle('kivoagent:confirm-action', (toolCallId, approved) => {
    requireEngine().confirmAction(toolCallId, approved);
    return { ok: true };
  });
}

/**
 * A run that a quit cuts off stays in flight for the page, which saves it like that, so that the next start can
 * offer to go on with it.
 */
async function replyAtEnd(over: Promise<void>): Promise<{ isOver: true }> {
  try {
    await over;
    return { isOver: true };
  } finally {
    if (isQuitting()) await new Promise(() => {});
  }
}

function registerUploads(): void {
  handle('kivoagent:upload-file', async (fileName, content, modifiedMs) => ({
    ok: true,
    ...(await storeUpload(fileName, content, modifiedMs)),
  }));
  handle('kivoagent:find-uploaded-file', async (fileName, sizeBytes) => ({
    ok: true,
    ...(await findUpload(fileName, sizeBytes)),
  }));
  handleOrReject('kivostrell:image-sniff', sniffImage);
  handleOrReject('kivostrell:image-to-base64', readImages);
}

function patchConfig(engine: KivoAgentEngine, patch: Partial<StartConfig>): { ok: true } {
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
    // Providers limit the same model differently, so the base URL matters too.
    modelContextTokens: getContextLength(model, config.baseUrl),
    maxOutputTokens: getEffectiveMaxTokens(model, config.baseUrl),
  };
}
