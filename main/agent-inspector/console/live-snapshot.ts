// Fills the snapshot's input from the running program.
import { join } from 'node:path';
import { usageFolderOf } from '@kivostrell/usage-ledger';
import type { StartConfig } from '../../../contracts/ipc/engine.ts';
import { scanAppsIndex } from '../../app-index/scanner.ts';
import { readMainWindowLocale } from '../../core/page-locale.ts';
import { getUserDataDir } from '../../core/paths.ts';
import { systemPromptPath } from '../../engine-bridge/agent-texts.ts';
import { getLlmConfig } from '../../engine-bridge/engine-bridge.ts';
import {
  getKivoAgentMemoryDir,
  getKivoAgentWorkspaceDir,
  getMemoryDbPath,
} from '../../engine-bridge/engine-folders.ts';
import { resolveEnvModelConfig } from '../../engine-bridge/model-route.ts';
import type { LlmConfig } from './ai.ts';
import { buildConsoleSnapshot } from './snapshot.ts';

export async function takeConsoleSnapshot() {
  const workspaceDir = getKivoAgentWorkspaceDir();
  return buildConsoleSnapshot({
    locale: await readMainWindowLocale(),
    llmConfig: describeRoute(getLlmConfig(), true),
    storedLlmConfig: describeRoute(resolveEnvModelConfig(), false),
    apps: await scanAppsIndex(),
    memoryDbPath: getMemoryDbPath(),
    cronDbPath: join(getKivoAgentMemoryDir(), 'jobs.db'),
    skillsDir: join(workspaceDir, 'skills'),
    usageLedgerDir: usageFolderOf(getUserDataDir()),
    // Apps receive these files, so they hold nothing of the user's but what lies in the engine's folder.
    systemPromptPath,
    uploadedCoreFilesDir: join(workspaceDir, 'core-files'),
  });
}

function describeRoute(route: StartConfig | undefined, active: boolean): LlmConfig | undefined {
  if (!route) return undefined;
  const { provider, model, baseUrl, apiKey } = route;
  return { provider, model, baseUrl, hasApiKey: !!apiKey, active };
}
