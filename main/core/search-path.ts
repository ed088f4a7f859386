import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

/** Where users install their own tools. */
export const usualToolFolders = (): string[] =>
  process.platform === 'win32'
    ? []
    : [join(homedir(), '.local', 'bin'), '/opt/homebrew/bin', '/usr/local/bin'];

/**
 * macOS gives a program that was not started from a terminal only the system's own folders, so the
 * agent would find neither the user's Node nor an outside coding agent. Children inherit the change.
 */
export function completeSearchPath(env = process.env, platform = process.platform): void {
  if (platform !== 'darwin') return;
  const inherited = (env.PATH ?? '').split(delimiter).filter(Boolean);
  env.PATH = [...new Set([...inherited, ...usualToolFolders()])].join(delimiter);
}
