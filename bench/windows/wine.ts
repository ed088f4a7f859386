// A Wine prefix that plays a Windows computer, with what Wine 8 lacks for Node and the browser.
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { installPackages } from '../../scripts/browser.ts';

const debianPackages = ['wine', 'wine64', 'gcc-mingw-w64-x86-64-win32', 'unzip'];
const programs = ['wine', 'x86_64-w64-mingw32-gcc', 'unzip'];

/** Runs programs in a prefix. */
export type WineEnvironment = Record<string, string> & { WINEPREFIX: string };

export function ensureWine(): void {
  const isInstalled = () => programs.every((name) => existsSync(`/usr/bin/${name}`));
  if (isInstalled() || (installPackages(debianPackages) && isInstalled())) return;
  console.error(`This benchmark needs Linux with the programs ${programs.join(', ')}.`);
  console.error(`On Debian: apt-get install ${debianPackages.join(' ')}`);
  process.exit(1);
}

/** Where Wine shows a file of this machine. */
export const toWindowsPath = (path: string) => `Z:${path.replaceAll('/', '\\')}`;

export function createPrefix(folder: string): WineEnvironment {
  const env = {
    ...(process.env as Record<string, string>),
    WINEPREFIX: folder,
    WINEARCH: 'win64',
    WINEDEBUG: '-all',
    // Wine would offer to download these two.
    WINEDLLOVERRIDES: 'mscoree,mshtml=',
    NODE_OPTIONS: `--import=file:///Z:${import.meta.dirname}/wine-gaps.mjs`,
  };
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, { env, stdio: 'ignore' });
  run('wineboot', '--init');
  run('wine', 'winecfg', '/v', 'win10');

  const drive = join(folder, 'drive_c');
  const compile = (name: string, target: string, ...options: string[]) => {
    const output = join(drive, target);
    mkdirSync(dirname(output), { recursive: true });
    const source = join(import.meta.dirname, `${name}.c`);
    run('x86_64-w64-mingw32-gcc', source, '-o', output, ...options);
  };
  const system = 'windows/system32';
  compile('bcryptprimitives', `${system}/bcryptprimitives.dll`, '-shared', '-ladvapi32');
  compile('taskkill', `${system}/taskkill.exe`);
  const chrome = 'Program Files/Google/Chrome/Application/chrome.exe';
  compile('chrome', chrome, '-municode', '-lws2_32');
  return env;
}
