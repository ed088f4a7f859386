// The environment in which an agent's tools run: its shell commands, `kivoapp` and the MCP server.
import { delimiter, dirname, join } from 'node:path';
import { mergeNoProxy } from '../children/agent-env.ts';
import { resolveSdkNodeExecutable, resolveWindowsGitBash, searchFolders } from './executables.ts';

export interface ToolEnvRequest {
  env?: NodeJS.ProcessEnv | undefined;
  nodeExecutable?: string | undefined;
  kivostrellRoot?: string | undefined;
  /** Without it, the agent gets neither `kivoapp` nor its MCP server. */
  kivostrellCli?: string | undefined;
  appDataRoot?: string | undefined;
  hostBinariesRoot?: string | undefined;
  discoveryPath?: string | undefined;
  targetAppId?: string | undefined;
  authoringRunId?: string | undefined;
  authoringStartedAt?: string | undefined;
  authoringCwd?: string | undefined;
  authoringPlanId?: string | undefined;
  authoringPlanRoot?: string | undefined;
}

/** A desktop that was started from an icon inherits a very short search path. */
const SYSTEM_FOLDERS = '/opt/homebrew/bin /usr/local/bin /usr/bin /bin /usr/sbin /sbin'.split(' ');

let hasReportedGitBash = false;

export function buildSdkToolEnv(request: ToolEnvRequest): Record<string, string> {
  const { env = process.env, appDataRoot } = request;
  const node = resolveSdkNodeExecutable(request.nodeExecutable ?? process.execPath);
  const gitBash = resolveWindowsGitBash(env);
  reportGitBashOnce(env, gitBash);
  const noProxy = mergeNoProxy([env.NO_PROXY, env.no_proxy]);
  const besideApps = appDataRoot && join(dirname(appDataRoot), 'host-binaries');
  return definedValues({
    ...env,
    HOME: env.HOME ?? env.USERPROFILE,
    PATH: mergeSdkPathEnv(env, node),
    KIVOSTRELL_ROOT: request.kivostrellRoot,
    KIVOSTRELL_CLI: request.kivostrellCli,
    KIVOSTRELL_NODE: node,
    KIVOSTRELL_APP_DATA_ROOT: appDataRoot,
    KIVOSTRELL_HOST_BINARIES_ROOT:
      request.hostBinariesRoot ?? env.KIVOSTRELL_HOST_BINARIES_ROOT ?? besideApps,
    KIVOSTRELL_SDK_CREATE_BRANCH_FIRST: '1',
    // An inherited value stays where the request has none.
    ...definedValues({
      KIVOSTRELL_DISCOVERY_PATH: request.discoveryPath,
      KIVOSTRELL_TARGET_APP_ID: request.targetAppId,
      KIVOSTRELL_AUTHORING_RUN_ID: request.authoringRunId,
      KIVOSTRELL_AUTHORING_STARTED_AT: request.authoringStartedAt,
      KIVOSTRELL_AUTHORING_CWD: request.authoringCwd,
      KIVOSTRELL_AUTHORING_PLAN_ID: request.authoringPlanId,
      KIVOSTRELL_AUTHORING_PLAN_ROOT: request.authoringPlanRoot,
      CLAUDE_CODE_GIT_BASH_PATH: gitBash,
    }),
    NO_PROXY: noProxy,
    no_proxy: noProxy,
  });
}

function mergeSdkPathEnv(env: NodeJS.ProcessEnv, node: string): string {
  const folders = [dirname(node), ...SYSTEM_FOLDERS, ...searchFolders(env)];
  return [...new Set(folders)].join(delimiter);
}

/** On Windows, a child process fails to start if a value is not a string. */
export function definedValues(env: NodeJS.ProcessEnv): Record<string, string> {
  return Object.fromEntries(
    Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined),
  );
}

function reportGitBashOnce(env: NodeJS.ProcessEnv, detected = '(none)'): void {
  if (process.platform !== 'win32' || hasReportedGitBash) return;
  hasReportedGitBash = true;
  const show = (name: string) => env[name] ?? '(unset)';
  console.warn(
    `[git-bash] platform=win32 detected=${detected} explicit=${show('CLAUDE_CODE_GIT_BASH_PATH')} ProgramFiles=${show('ProgramFiles')} LOCALAPPDATA=${show('LOCALAPPDATA')}`,
  );
}
