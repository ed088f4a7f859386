import { realpathSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { resolveServedFolder } from '../../app-content/served-folder.ts';
import { getUploadsDir } from '../../engine-bridge/uploads/uploads.ts';
import { invalidArgument } from './step-failure.ts';

/** The model names the files and the page can send them anywhere, so only two folders are open. */
export function resolveUploadPaths(appId: string, files: unknown): string[] {
  const appFolder = resolveServedFolder(appId);
  const nextAction = "Name files in the app's folder or among the chat's uploads";
  if (!Array.isArray(files)) throw invalidArgument('upload requires a list of files', nextAction);
  return files.map((file) => {
    const path = resolve(appFolder, String(file));
    const isAllowed = [appFolder, getUploadsDir()].some((folder) => isReallyWithin(folder, path));
    if (isAllowed && statSync(path, { throwIfNoEntry: false })?.isFile()) return realpathSync(path);
    throw invalidArgument(`Cannot upload "${file}"`, nextAction);
  });
}
