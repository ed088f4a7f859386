// Finds the programs that an agent and its tools are started with.
import { existsSync, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

type Environment = NodeJS.ProcessEnv;

const isWindows = process.platform === 'win32';

/** Windows names the variable "Path", and a copy of the environment tells the two apart. */
export const searchFolders = (env: Environment): string[] =>
  (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean);

export function findExecutableOnPath(name: string, env: Environment): string | undefined {
  const suffixes = isWindows ? (env.PATHEXT || '.COM;.EXE;.BAT;.CMD').split(';') : [''];
  return searchFolders(env)
    .flatMap((folder) => suffixes.map((suffix) => join(folder, name + suffix)))
    .find(existsSync);
}

/** The agent's shell commands reach `kivoapp` only through this path, so it must be a real file. */
export function resolveSdkNodeExecutable(candidate: string): string {
  const path = candidate.trim();
  const refusal = (problem: string) => new Error(`KivoStrell CLI Node runner ${problem}`);
  if (!path) throw refusal('is unavailable: empty path');
  if (!isAbsolute(path)) throw refusal(`must be an absolute path: ${path}`);
  if (!existsSync(path)) throw refusal(`does not exist: ${path}`);
  if (!statSync(path).isFile()) throw refusal(`is not a file: ${path}`);
  return path;
}

export const findOutsideAgent = (env: Environment): string | undefined =>
  env.KIVO_CLAUDE_CODE_EXECUTABLE || findExecutableOnPath('claude', env);

/** The agent SDK starts the executable without a shell, which a batch wrapper would need. */
export function resolveClaudeCodeExecutable(env: Environment): string | undefined {
  const path = findOutsideAgent(env);
  return path && !/\.(cmd|bat)$/i.test(path) ? path : undefined;
}

/** On Windows, an outside agent exits unless it is told where Git Bash is. */
export function resolveWindowsGitBash(env: Environment): string | undefined {
  if (!isWindows) return undefined;
  const onPath = findExecutableOnPath('bash', env) ?? '';
  const installFolders = [
    env.ProgramFiles,
    env['ProgramFiles(x86)'],
    env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Programs'),
    'C:\\Program Files',
    'C:\\Program Files (x86)',
  ];
  return [
    env.CLAUDE_CODE_GIT_BASH_PATH,
    // The system folder has a bash.exe too, which is not the same program.
    /[\\/]git[\\/]bin[\\/]bash\.exe$/i.test(onPath) ? onPath : undefined,
    ...installFolders.map((folder) => folder && join(folder, 'Git', 'bin', 'bash.exe')),
  ].find((path) => path && existsSync(path));
}
