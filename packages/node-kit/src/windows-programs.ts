// On Windows, many programs are batch files, such as npm. Only the system's shell can start those.
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

export interface SpawnCommand {
  program: string;
  args: readonly string[];
  shell: boolean;
}

/**
 * The files that may hold a program of this name, in the order of the system. Beside a batch file
 * often lies a Unix script without an extension, which Windows cannot start.
 */
export function programFileNames(name: string, platform = process.platform): string[] {
  if (platform !== 'win32' || /\.(exe|com|cmd|bat)$/i.test(name)) return [name];
  return ['.exe', '.cmd', '.bat'].map((extension) => name + extension);
}

/** What to hand to `spawn`. Throws if a batch file would misread an argument. */
export function spawnCommandFor(
  name: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
  platform = process.platform,
): SpawnCommand {
  if (platform !== 'win32') return { program: name, args, shell: false };
  // Node escapes quotes in arguments, but its own shell option passes a command line on as it is.
  const [flag = '', commandLine = ''] = args.slice(-2);
  if (/^cmd(\.exe)?$/i.test(name) && /^\/c$/i.test(flag)) {
    return { program: commandLine, args: [], shell: true };
  }
  const program = findBatchFile(name, env);
  if (!program) return { program: name, args, shell: false };
  const words = [program, ...args];
  // The shell expands these even inside quotes.
  const unsafe = words.find((word) => /["%\r\n]/.test(word));
  if (unsafe) throw new Error(`UNSAFE_ARGUMENT: a batch file cannot be given ${unsafe}`);
  // A backslash at the end would escape the quote.
  const quoted = words.map((word) => `"${word.replace(/(?<!\\)\\+$/, '$&$&')}"`);
  return { program: quoted.join(' '), args: [], shell: true };
}

function findBatchFile(name: string, env: NodeJS.ProcessEnv): string | undefined {
  if (/\.(cmd|bat)$/i.test(name)) return name;
  if (/[\\/.]/.test(name)) return undefined;
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean);
  const find = (extension: string) =>
    folders.map((folder) => join(folder, name + extension)).find((path) => existsSync(path));
  // The system itself finds everything but batch files, and passes any argument on.
  return find('.exe') ? undefined : (find('.cmd') ?? find('.bat'));
}
