import { accessSync, constants, readlinkSync } from 'node:fs';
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
    return !isStorePlaceholder(path);
  } catch {
    return false;
  }
}

/** Windows comes with a "python.exe" that runs nothing, but offers Python in the store. */
function isStorePlaceholder(path: string): boolean {
  if (!/[\\/]WindowsApps[\\/]python3?\.exe$/i.test(path)) return false;
  try {
    return /PythonRedirector/i.test(readlinkSync(path));
  } catch {
    return true;
  }
}
