// The agent engine's interface to the rest of the main process.
import type { KivoAgentEngine, SessionOperations, ToolRouter } from '@kivostrell/kivoagent';
import { endAllTrees } from '@kivostrell/node-kit/process-tree';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { pushToShell } from '../ipc/push.ts';
import { drainAndScanDomainSeeds } from './domain-seeds.ts';
import { getKivoAgentSessionDir, getMemoryDbPath } from './engine-folders.ts';
import { EngineHost } from './engine-host.ts';
import { getKivoAgentModule } from './engine-module.ts';
import { engineBridgePorts } from './ports.ts';
import { wrapEngineForSdkRunScope } from './runs/run-scope.ts';
import { repeatKivoAgentBootstrap } from './side-channels.ts';
import { stableCopyTools } from './stable-copy.ts';
import { composeToolRouters } from './tool-routers.ts';

let host: EngineHost | undefined;

/** The host that starts and disposes the engine. */
export function getEngineHost(): EngineHost {
  host ??= new EngineHost({
    async createEngine(config, toolRouter) {
      const { createEngine } = await import('./engine-factory.ts');
      const engine = await createEngine(config, toolRouter);
      void drainAndScanDomainSeeds(engine);
      return engine;
    },
    ownTools: engineBridgePorts.toolRouters.reduce<ToolRouter | undefined>(
      composeToolRouters,
      stableCopyTools,
    ),
    onStatus: (status) => pushToShell('kivoagent:status-changed', status),
    onNewRoute: repeatKivoAgentBootstrap,
  });
  return host;
}

/** The current engine. Don't cache it: the user may disconnect the model and connect another. */
export const getKivoAgentEngine = (): KivoAgentEngine | undefined => getEngineHost().engine;

/** The current engine; throws if there is none. */
export function requireEngine(errorMessage = 'Engine not started'): KivoAgentEngine {
  const engine = getKivoAgentEngine();
  if (!engine) throw new Error(errorMessage);
  return engine;
}

/** The sessions of the engine. While there is none, their files answer. */
export async function openSessions(): Promise<SessionOperations> {
  const { openStoredSessions } = await getKivoAgentModule();
  const engine = await getEngineHost().findEngine();
  return engine ?? openStoredSessions(getKivoAgentSessionDir(), getMemoryDbPath());
}

/**
 * Waits for the engine, wrapped with run scopes. Resolves to undefined if it is disposed meanwhile.
 */
export async function whenKivoAgentEngineReady(): Promise<KivoAgentEngine | undefined> {
  const engine = await getEngineHost().whenReady();
  return engine && wrapEngineForSdkRunScope(engine);
}

export const setKivoAgentExternalToolRouter = (router: ToolRouter | undefined): void =>
  getEngineHost().setToolRouter('external', router);

export const offerFeishuTools = (router: ToolRouter | undefined): void =>
  getEngineHost().setToolRouter('feishu', router);

/** Resolves when the engine has released its databases and all its programs have ended. */
export async function disposeKivoAgent(): Promise<void> {
  endAllTrees();
  await getEngineHost().close();
  // A run may have started another process while shutting down.
  endAllTrees();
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
