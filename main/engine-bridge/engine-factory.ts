// Assembles the engine from its model route, folders, prompts and host providers.
import type { EngineOptions, KivoAgentEngine, ToolRouter } from '@kivostrell/kivoagent';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { getAppsRoot } from '../app-home/app-paths.ts';
import { getFlags } from '../core/flags.ts';
import { getFileBroker } from '../file-broker/services.ts';
import { readSystemPrompt, syncAgentTexts, syncWorkspaceDesignDoc } from './agent-texts.ts';
import { createAppDataProvider } from './app-data-provider.ts';
import { findAppErrors } from './app-errors.ts';
import {
  getCodeRuntimesDir,
  getGuidesDir,
  getKivoAgentMemoryDir,
  getKivoAgentSessionDir,
  getKivoAgentWorkspaceDir,
  getMemoryDbPath,
} from './engine-folders.ts';
import { ensurePushStore, getKivoAgentModule } from './engine-module.ts';
import { handOverFile } from './hand-over-file.ts';
import { withMainChatFiles } from './main-chat-files.ts';
import { engineBridgePorts } from './ports.ts';
import { createExecProvider } from './programs/exec-provider.ts';
import { createTerminalProvider } from './programs/terminal-provider.ts';
import { emitKivoAgentBootstrap } from './side-channels.ts';

let latest: KivoAgentEngine | undefined;
/** Survives the engine, as do the processes running in it. */
const terminalProvider = createTerminalProvider(() => latest?.getShellProfile());

export async function createEngine(
  config: StartConfig,
  toolRouter: ToolRouter | undefined,
): Promise<KivoAgentEngine> {
  const workspaceDir = getKivoAgentWorkspaceDir();
  const [{ createKivoAgentEngine }, systemPrompt] = await Promise.all([
    getKivoAgentModule(),
    readSystemPrompt(),
    syncAgentTexts(workspaceDir),
    syncWorkspaceDesignDoc(workspaceDir),
  ]);
  const options: EngineOptions = {
    ...config,
    sessionDir: getKivoAgentSessionDir(),
    memoryDir: getKivoAgentMemoryDir(),
    codeRuntimesDir: getCodeRuntimesDir(),
    guidesDir: getGuidesDir(),
    memoryDbPath: getMemoryDbPath(),
    systemPrompt,
    appsDir: getAppsRoot(),
    execProvider: createExecProvider(),
    terminalProvider,
    appDataProvider: createAppDataProvider(),
    findAppErrors,
    handOverFile,
    pushStore: await ensurePushStore(),
    onPushWaiting: (appId) => engineBridgePorts.onPushWaiting(appId),
  };
  if (getFlags().FILE_BROKER) {
    options.fileBroker = withMainChatFiles(getFileBroker());
  }
  for (const createProviders of engineBridgePorts.providers)
    Object.assign(options, await createProviders());
  if (toolRouter) options.toolRouter = toolRouter;
  latest = await createKivoAgentEngine(options);
  emitKivoAgentBootstrap(options);
  return latest;
}
