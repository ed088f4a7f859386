// Describes the machine on which an agent runs, for diagnosis. Nothing is cached or repaired.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentKind } from '../../contracts/authoring/server-routes.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { runCommandCollect } from '../children/run-command.ts';
import { findExecutableOnPath, findOutsideAgent } from './executables.ts';

interface EnvironmentRequest {
  agent: AgentKind;
  env: NodeJS.ProcessEnv;
  cwd?: string | undefined;
  hostBinariesRoot: string;
}

export type AuthoringEnvironment = Awaited<ReturnType<typeof resolveAuthoringEnvironment>>;

const VERSION_TIMEOUT_MS = 5000;
const REGISTRY_SCHEMA = 'kivostrell.host-binaries.registry.v1';

/** Never rejects. The probes run side by side, and don't hold up the server's other runs. */
export async function resolveAuthoringEnvironment(request: EnvironmentRequest) {
  const { env } = request;
  const probe = async (path: string | undefined) =>
    path ? { path, version: await readVersion(path, env) } : null;
  const [agent, node, pnpm, git, managedTools] = await Promise.all([
    request.agent === 'own' ? builtInAgent : describeOutsideAgent(env),
    probe(process.execPath),
    probe(findExecutableOnPath('pnpm', env)),
    probe(findExecutableOnPath('git', env)),
    readManagedTools(request.hostBinariesRoot),
  ]);
  const browser = {
    playwrightBrowsersPath: env.PLAYWRIGHT_BROWSERS_PATH || null,
    hasDisplay:
      ['darwin', 'win32'].includes(process.platform) || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY),
  };
  const toolchain = { node, pnpm, git, browser };
  return { ...agent, cwd: request.cwd ?? null, toolchain, managedTools };
}

/** It runs in the server's process, so there is nothing to search for. */
const builtInAgent = {
  ok: true,
  status: 'ready',
  executableSource: 'bundled-verified',
  executablePath: null,
  claudeVersion: null,
  repair: null,
};

async function describeOutsideAgent(env: NodeJS.ProcessEnv) {
  const path = findOutsideAgent(env);
  if (!path) {
    const repair = {
      code: 'CLAUDE_CODE_GLOBAL_CLI_MISSING',
      message: 'Claude Code CLI is not available on PATH or KIVO_CLAUDE_CODE_EXECUTABLE.',
    };
    const missing = { ok: false, status: 'needs_repair', executableSource: 'repair-required' };
    return { ...missing, executablePath: null, claudeVersion: null, repair };
  }
  const version = await readVersion(path, env);
  return {
    ok: version !== null,
    status: 'ready',
    executableSource: env.KIVO_CLAUDE_CODE_EXECUTABLE ? 'explicit' : 'global',
    executablePath: path,
    claudeVersion: version,
    repair: null,
  };
}

async function readVersion(path: string, env: NodeJS.ProcessEnv): Promise<string | null> {
  const options = { env, timeoutMs: VERSION_TIMEOUT_MS };
  const { stdout, stderr, timedOut } = await runCommandCollect(path, ['--version'], options);
  const hasStarted = !/^spawn .*\bE[A-Z]+$/.test(stderr);
  return (hasStarted && !timedOut && (stdout + stderr).trim()) || null;
}

async function readManagedTools(hostBinariesRoot: string) {
  const registryPath = join(hostBinariesRoot, 'tool_registry.json');
  const { entries = [], error = null } = await readRegistry(registryPath);
  const tools = entries.filter(isRecord).map((entry) => {
    const { tool = null, version = null, path = null, platform = null, arch = null } = entry;
    return { tool, version, path, platform, arch, installed: isText(path) && existsSync(path) };
  });
  const health = { registryOk: error === null, registryError: error };
  return { hostBinariesRoot, registryPath, ...health, tools, ownership: 'host-owned' };
}

async function readRegistry(path: string): Promise<{ entries?: unknown[]; error?: string }> {
  try {
    const registry = JSON.parse(await readFile(path, 'utf8'));
    const isValid = registry?.schema === REGISTRY_SCHEMA && Array.isArray(registry.tools);
    return isValid ? { entries: registry.tools } : { error: 'INVALID_SCHEMA' };
  } catch (error) {
    return { error: (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'MISSING' : 'UNREADABLE' };
  }
}
