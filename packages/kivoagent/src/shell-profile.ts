import { accessSync, constants, existsSync, readlinkSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { ShellProfile } from './interface.ts';

/** Detects the shell that runs command lines. */
export function findShellProfile(): ShellProfile {
  if (process.platform === 'win32') {
    const pwsh = findProgram('pwsh.exe');
    return pwsh
      ? { kind: 'pwsh', program: pwsh }
      : { kind: 'powershell', program: 'powershell.exe' };
  }
  return { kind: 'unix', program: findProgram('bash') ? 'bash' : 'sh' };
}

export function findProgram(name: string): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, name)).find(isExecutable);
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return !isPlaceholder(path);
  } catch {
    return false;
  }
}

const appleDeveloperTools = [
  '/Library/Developer/CommandLineTools',
  '/Applications/Xcode.app/Contents/Developer',
];

/** Windows and macOS come with a Python that runs nothing, but offers to install one. */
function isPlaceholder(path: string): boolean {
  if (process.platform === 'darwin' && path === '/usr/bin/python3') {
    return !appleDeveloperTools.some((folder) => existsSync(join(folder, path)));
  }
  if (!/[\\/]WindowsApps[\\/]python3?\.exe$/i.test(path)) return false;
  try {
    return /PythonRedirector/i.test(readlinkSync(path));
  } catch {
    return true;
  }
}
