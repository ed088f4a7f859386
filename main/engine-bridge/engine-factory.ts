// Assembles the engine from its model route, folders, prompts and host providers.
import { join } from 'node:path';
import type { EngineOptions, KivoAgentEngine, PushStore, ToolRouter } from '@kivostrell/kivoagent';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { getFlags } from '../core/flags.ts';
import { getFileBroker } from '../file-broker/services.ts';
import { readSystemPrompt, syncAgentTexts, syncWorkspaceDesignDoc } from './agent-texts.ts';
import { createAppDataProvider } from './app-data-provider.ts';
import { findAppErrors } from './app-errors.ts';
import {
  getKivoAgentMemoryDir,
  getKivoAgentSessionDir,
  getKivoAgentWorkspaceDir,
  getMemoryDbPath,
  getRunDir,
} from './engine-folders.ts';
import { withMainChatFiles } from './main-chat-files.ts';
import { engineBridgePorts } from './ports.ts';
import { createExecProvider } from './programs/exec-provider.ts';
import { createTerminalProvider } from './programs/terminal-provider.ts';
import { emitKivoAgentBootstrap } from './side-channels.ts';
import { findSystemProxyResolver } from './system-proxy.ts';

/** Loaded on first start, because the model libraries behind it are large. */
export const getKivoAgentModule = () => import('@kivostrell/kivoagent');

let latest: KivoAgentEngine | undefined;
let pushStore: PushStore | undefined;
/** Survives an engine replacement, as do the processes running in it. */
const terminalProvider = createTerminalProvider(() => latest?.getShellProfile());

/** Results of scheduled runs that are waiting for their apps; available after the first start. */
export const getPushStore = () => pushStore;

export async function createEngine(
  config: StartConfig,
  toolRouter: ToolRouter | undefined,
): Promise<KivoAgentEngine> {
  const workspaceDir = getKivoAgentWorkspaceDir();
  const [{ createKivoAgentEngine, openPushStore, setSystemProxyOverride }, systemPrompt] =
    await Promise.all([
      getKivoAgentModule(),
      readSystemPrompt(),
      syncAgentTexts(workspaceDir),
      syncWorkspaceDesignDoc(workspaceDir),
    ]);
  setSystemProxyOverride(findSystemProxyResolver());
  pushStore ??= openPushStore(join(workspaceDir, 'pushes.db'));
  const options: EngineOptions = {
    ...config,
    sessionDir: getKivoAgentSessionDir(),
    memoryDir: getKivoAgentMemoryDir(),
    memoryDbPath: getMemoryDbPath(),
    systemPrompt,
    execProvider: createExecProvider(),
    terminalProvider,
    appDataProvider: createAppDataProvider(),
    findAppErrors,
    pushStore,
    onPushWaiting: (appId) => engineBridgePorts.onPushWaiting(appId),
  };
  if (getFlags().FILE_BROKER) {
    options.fileBroker = withMainChatFiles(getFileBroker(), getRunDir(MAIN_CHAT_APP_ID));
  }
  for (const createProviders of engineBridgePorts.providers)
    Object.assign(options, await createProviders());
  if (toolRouter) options.toolRouter = toolRouter;
  latest = await createKivoAgentEngine(options);
  emitKivoAgentBootstrap(options);
  return latest;
}
