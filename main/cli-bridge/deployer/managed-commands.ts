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
    const line = `${words.join(' ')} %*`;
    // The interpreter reads the file in the console's code page, which garbles a name such as 张三.
    const lines = /[^\0-\x7f]/.test(line) ? withUtf8CodePage(line) : [line];
    return ['@echo off', `rem ${MANAGED_MARK}`, ...lines, ''].join('\r\n');
  }
  const words = command.map((word) => `'${word.replaceAll("'", `'\\''`)}'`);
  return `#!/bin/sh\n# ${MANAGED_MARK}\nexec ${words.join(' ')} "$@"\n`;
}

const withUtf8CodePage = (line: string) => [
  'setlocal',
  `for /f "tokens=2 delims=:." %%p in ('chcp') do set "KIVO_CODE_PAGE=%%p"`,
  'chcp 65001 >nul',
  line,
  'set "KIVO_EXIT_CODE=%errorlevel%"',
  'chcp %KIVO_CODE_PAGE% >nul',
  'exit /b %KIVO_EXIT_CODE%',
];

/** Atomic, since two installs may overlap and the file may be running. */
export async function writeExecutable(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await atomicWrite(path, content, { mode: 0o755 });
}
