// Which programs of an app may run for its trial copy, and on which files.
import { constants, existsSync } from 'node:fs';
import { copyFile, stat, utimes } from 'node:fs/promises';
import type { LaunchRequest } from '../../contracts/app-bridge/actions/processes.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { copyFolder } from '../app-home/copy-folder.ts';
import type { TrialCopyData } from '../app-home/trial-copies.ts';

/** They turn files into others, or download. Nobody knows what any other program would change. */
const converters = /^(?:ff(?:mpeg|probe)|yt-dlp|pandoc|magick|convert|identify|pdfto\w+|exiftool)$/;
/** An absolute path, one that leaves its folder, or another command. */
const leadsOut = /(?:^|[^\w./-])(?:[/~]|\.\.|[a-z]:\\)|\.\.[/\\]|^--?(?:exec|use-postprocessor)/i;
const MAX_FILES_BYTES = 256 * 2 ** 20;

const filled = new WeakMap<TrialCopyData, Promise<unknown>>();

/** Whether the program only works on files in the copy's own folder. */
export function staysInCopy(copy: TrialCopyData, request: LaunchRequest): boolean {
  const { command, args = [], cwd = '', env = {} } = request;
  const ownFolder = appFilesDir(copy.id);
  // The last argument of such a tool could be a server to upload to.
  const isDownload = (_: string, index: number) => command !== 'ffmpeg' || args[index - 1] === '-i';
  const addresses = args.filter(isDownload).filter((arg) => /^https?:\/\/\S+$/.test(arg));
  const words = [cwd, ...args, ...Object.values(env)]
    .filter((word) => !addresses.includes(word))
    .map((word) => word.replaceAll(ownFolder, '.'));
  return converters.test(command) && !words.some((word) => leadsOut.test(word));
}

/** Programs can't look for what is missing in the app's folder, as the copy's page does. */
export function copyFilesOnce(copy: TrialCopyData): Promise<unknown> {
  const filling = filled.get(copy) ?? copyFiles(copy).catch(() => {});
  filled.set(copy, filling);
  return filling;
}

async function copyFiles({ id, appId }: TrialCopyData): Promise<void> {
  const source = appFilesDir(appId);
  if (!existsSync(source)) return;
  let bytes = 0;
  await copyFolder(source, appFilesDir(id), async (from, to) => {
    const { size, atime, mtime } = await stat(from);
    bytes += size;
    // What the copy has written itself is newer.
    if (bytes > MAX_FILES_BYTES || existsSync(to)) return;
    await copyFile(from, to, constants.COPYFILE_FICLONE);
    // So that it doesn't look like the copy's own work.
    await utimes(to, atime, mtime);
  });
}
