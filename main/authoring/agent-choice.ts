import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { findBundledAgent, findOutsideAgent } from '../cli-bridge/deployer/outside-agent.ts';

const bundledGitBash = fileURLToPath(new URL('../../resources/git/bin/bash.exe', import.meta.url));

/**
 * The variables that tell the server which coding agent to run: an outside one if there is one,
 * otherwise ours. `KIVO_AGENT=own` skips the search.
 */
export async function chooseAgent(
  env: NodeJS.ProcessEnv,
  log: (line: string) => void,
): Promise<NodeJS.ProcessEnv> {
  const executable = env.KIVO_AGENT === 'own' ? null : await findExecutable(env, log);
  if (!executable) {
    log('[claude-cli] using the built-in agent');
    return { KIVO_AGENT: 'own', KIVO_CLAUDE_CODE_EXECUTABLE: undefined };
  }
  // On Windows the outside agent refuses to start without Git bash.
  const needsGitBash =
    process.platform === 'win32' && !env.CLAUDE_CODE_GIT_BASH_PATH && existsSync(bundledGitBash);
  return {
    KIVO_AGENT: 'outside',
    KIVO_CLAUDE_CODE_EXECUTABLE: executable,
    ...(needsGitBash && { CLAUDE_CODE_GIT_BASH_PATH: bundledGitBash }),
  };
}

async function findExecutable(env: NodeJS.ProcessEnv, log: (line: string) => void) {
  const { path, incompatiblePaths } = await findOutsideAgent(env);
  for (const skipped of incompatiblePaths) {
    log(`[claude-cli] incompatible executable skipped=${skipped}`);
  }
  const executable = path ?? findBundledAgent();
  const kind = path ? 'compatible' : 'bundled extraResources';
  if (executable) log(`[claude-cli] using ${kind} executable=${executable}`);
  return executable;
}
