// The deployed `kivoapp` command, and the outside AI coding tools that build apps with it.
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

export interface ToolState {
  /** "claude-code", "cursor" or "windsurf". */
  tool: string;
  /** "configured" and "already_configured" mean that the tool is ready. */
  status: string;
  filePath: string;
}

export interface SetupState {
  cliVersion: string;
  appVersion: string;
  lastSetup: string;
  /** Empty when the setup failed. */
  tools: ToolState[];
}

export interface ClaudeCodeDetection {
  userInstalled: boolean;
  path: string | null;
  bundledAvailable: boolean;
  bundledPath: string | null;
  /** Whether this build carries the agent or knows where to download it. */
  canInstall: boolean;
  /** Commands that don't accept the arguments we pass. */
  incompatiblePaths: string[];
  /** Our own coding agent is always there, so authoring needs no outside one. */
  builtIn: true;
}

export type AgentInstallReply = { ok: true; alreadyInstalled: boolean; path: string } | Failure;

export interface CliToolCalls {
  'cli:get-setup-state': () => SetupState | null;
  'cli:rerun-setup': () => { ok: true; data: SetupState } | Failure;
  'cli:detect-tools': () => string[];
  'cli:detect-claude-code': () => ClaudeCodeDetection;
  'cli:get-skill-content': () => { ok: true; filename: string; content: string } | Failure;
  /** Call it only after the user has agreed. The token is good for one install. */
  'cli:install-claude-code-confirm': () => { token: string; ttlMs: number };
  'cli:install-claude-code': (request: { token: string }) => AgentInstallReply;
}

export interface CliToolPushes {
  'cli:install-progress': { tool: string; line: string };
}

declare module './index.ts' {
  interface Calls extends CliToolCalls {}
  interface Pushes extends CliToolPushes {}
}

export const cliToolsApi = {
  cliGetSetupState: call('cli:get-setup-state'),
  cliRerunSetup: call('cli:rerun-setup'),
  cliDetectTools: call('cli:detect-tools'),
  cliDetectClaudeCode: call('cli:detect-claude-code'),
  cliGetSkillContent: call('cli:get-skill-content'),
  cliConfirmInstallClaudeCode: call('cli:install-claude-code-confirm'),
  cliInstallClaudeCode: call('cli:install-claude-code'),
  cliOnInstallProgress: on('cli:install-progress'),
};
