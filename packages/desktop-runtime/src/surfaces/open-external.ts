// Opens URLs and files with the system's default programs.
import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';

/** Our children that belong to the user, such as the browser in which a link was opened. */
export const openerPids = new Set<number>();

/** Returns an error message, or an empty string on success. */
export function openWithSystem(target: string): Promise<string> {
  if (process.platform === 'darwin') return run('open', [target]);
  if (process.platform === 'win32') return explore(quote(target));
  return run('xdg-open', [target]);
}

export async function showInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') await run('open', ['-R', path]);
  else if (process.platform === 'win32') await explore(`/select,${quote(path)}`);
  else if (await run('dbus-send', showItems(path))) await openWithSystem(dirname(path));
}

/** Unless it is quoted, Explorer splits an address at "=" and "," and opens the documents folder. */
const quote = (target: string) => `"${target.replaceAll('"', '%22')}"`;

/** Its exit code says nothing. */
const explore = (commandLine: string) => run('explorer.exe', [commandLine], [0, 1]);

/** The D-Bus call that asks a file manager to show a file selected in its folder. */
const showItems = (path: string) => [
  '--session',
  '--print-reply',
  '--dest=org.freedesktop.FileManager1',
  '/org/freedesktop/FileManager1',
  'org.freedesktop.FileManager1.ShowItems',
  `array:string:${pathToFileURL(path).href}`,
  'string:',
];

function run(program: string, args: string[], goodCodes = [0]): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'pipe'],
      detached: true,
      // On Windows, `args` are already quoted as their program expects it.
      windowsVerbatimArguments: true,
    });
    const { pid = 0 } = child;
    openerPids.add(pid);
    let errors = '';
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errors = (errors + text).slice(-500);
    });
    child.once('error', () => resolve(`${program} is not installed`));
    child.once('exit', (code) => {
      openerPids.delete(pid);
      const isGood = goodCodes.includes(code ?? -1);
      resolve(isGood ? '' : errors.trim() || `${program} ended with code ${code}`);
    });
    // Some openers live as long as the program that they start.
    setTimeout(resolve, 5000, '').unref();
    child.unref();
  });
}
