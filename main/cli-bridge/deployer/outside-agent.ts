// Finds a Claude Code command that accepts the arguments our authoring server passes.
import { type ExecFileException, exec, execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { delimiter, isAbsolute, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { ClaudeCodeDetection } from '../../../contracts/ipc/cli-tools.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import { MANAGED_MARK, managedCommandPath } from './managed-commands.ts';

const HELP_TIMEOUT_MS = 10_000;
const MAX_WRAPPER_BYTES = 10_000;
const isWindows = process.platform === 'win32';

export const AGENT_BINARY_NAME = isWindows ? 'claude.exe' : 'claude';
export const managedAgentPath = () => managedCommandPath('claude');

/** A release supplies `resources/outside-agent.json`; `KIVOSTRELL_AGENT_SOURCES` names another file. */
export const downloadSourcesFile = (): string =>
  process.env.KIVOSTRELL_AGENT_SOURCES ||
  fileURLToPath(new URL('../../../resources/outside-agent.json', import.meta.url));

/**
 * The first compatible command: the explicit one, the search path's, then the one we installed. Each
 * takes a moment to answer, so those after it are only tried with `triesAll`.
 */
export async function findOutsideAgent(env = process.env, { triesAll = false } = {}) {
  const incompatiblePaths: string[] = [];
  const unansweredPaths: string[] = [];
  let path: string | null = null;
  for (const candidate of new Set(listCandidates(env).filter((one) => existsSync(one)))) {
    if (path && !triesAll) break;
    const answer = await isCompatible(candidate);
    if (answer === 'unknown') unansweredPaths.push(candidate);
    if (answer === true) path ??= candidate;
    else {
      console.log(`[claude-cli] incompatible executable skipped=${candidate}`);
      incompatiblePaths.push(candidate);
    }
  }
  return { path, incompatiblePaths, unansweredPaths };
}

/** The executable of the agent SDK's native package, in a build that ships it. */
export function findBundledAgent(): string | null {
  for (const name of listNativePackages()) {
    try {
      return createRequire(import.meta.url).resolve(`${name}/${AGENT_BINARY_NAME}`);
    } catch {
      // Not installed.
    }
  }
  return null;
}

/** On Linux, the variant for the running C library comes first: the other may not start. */
function listNativePackages(): string[] {
  const name = `@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}`;
  if (process.platform !== 'linux') return [name];
  const isMusl = /\/ld-musl-/.test(readFileSync('/proc/self/maps', 'utf8'));
  return isMusl ? [`${name}-musl`, name] : [name, `${name}-musl`];
}

/** Side effect: removes our own command if it no longer works. */
export async function detectClaudeCodeCli(): Promise<ClaudeCodeDetection> {
  const found = await findOutsideAgent(process.env, { triesAll: true });
  const managed = managedAgentPath();
  // A virus scan can delay the first run of a command beyond the time limit.
  const isBroken =
    found.incompatiblePaths.includes(managed) && !found.unansweredPaths.includes(managed);
  const isStale = isBroken && (await isOurWrapper(managed));
  if (isStale) await rm(managed, { force: true });
  const bundledPath = findBundledAgent();
  return {
    userInstalled: found.path !== null,
    path: found.path,
    bundledAvailable: bundledPath !== null,
    bundledPath,
    canInstall: bundledPath !== null || existsSync(downloadSourcesFile()),
    incompatiblePaths: found.incompatiblePaths.filter((path) => !isStale || path !== managed),
    builtIn: true,
  };
}

function listCandidates(env: NodeJS.ProcessEnv): string[] {
  if (env.KIVO_AGENT === 'own') return [managedAgentPath()];
  const names = isWindows ? ['claude.exe', 'claude.cmd', 'claude.bat'] : ['claude'];
  // A relative entry would run whatever lies in the working directory.
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => isAbsolute(folder));
  const onPath = folders.flatMap((folder) => names.map((name) => join(folder, name)));
  const explicit = env.KIVO_CLAUDE_CODE_EXECUTABLE;
  // Already decided, by the launcher or by a test.
  if (env.KIVO_AGENT === 'outside' && explicit) return [explicit];
  return [...(explicit ? [explicit] : []), ...onPath, managedAgentPath()];
}

/** Unknown if the command was ended from outside, as by the time limit. */
async function isCompatible(path: string): Promise<boolean | 'unknown'> {
  const options = { timeout: HELP_TIMEOUT_MS, windowsHide: true };
  try {
    const { stdout, stderr } = await (isWindows && /\.(cmd|bat)$/i.test(path)
      ? promisify(exec)(`"${path}" --help`, options)
      : promisify(execFile)(path, ['--help'], options));
    return /--bare\b/.test(stdout + stderr);
  } catch (error) {
    return (error as ExecFileException).signal ? 'unknown' : false;
  }
}

async function isOurWrapper(path: string): Promise<boolean> {
  if ((await stat(path)).size > MAX_WRAPPER_BYTES) return false;
  return (await readTextIfThere(path))?.includes(MANAGED_MARK) ?? false;
}
