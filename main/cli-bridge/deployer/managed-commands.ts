// The commands that the desktop keeps in `~/.kivostrell/bin`: small scripts that run something else.
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { getDotFolder } from '../../core/paths.ts';

const isWindows = process.platform === 'win32';

/** Tells our scripts from a command that the user has put there. */
export const MANAGED_MARK = 'Written by KivoStrell';

export function managedCommandPath(name: string): string {
  return join(getDotFolder(), 'bin', isWindows ? `${name}.cmd` : name);
}

export function wrapperFor(command: readonly string[]): string {
  if (isWindows) {
    const words = command.map((word) => `"${word.replaceAll('%', '%%')}"`);
    return `@echo off\r\nrem ${MANAGED_MARK}\r\n${words.join(' ')} %*\r\n`;
  }
  const words = command.map((word) => `'${word.replaceAll("'", `'\\''`)}'`);
  return `#!/bin/sh\n# ${MANAGED_MARK}\nexec ${words.join(' ')} "$@"\n`;
}

/** Atomic, since two installs may overlap and the file may be running. */
export async function writeExecutable(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await atomicWrite(path, content, { mode: 0o755 });
}
