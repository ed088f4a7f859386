// Asks the user where to save, and puts a finished file there.
import { createHash } from 'node:crypto';
import { createReadStream, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { renameAcrossDevicesSafe } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../../contracts/message-of.ts';
import { resolveCollisionFreePath } from '../../app-views/downloads.ts';
import { getDesktop } from '../../core/desktop.ts';
import { type BrowserArtifactPathDecision, ensureExtension } from './artifact-path.ts';

export async function askWhereToSave(
  title: string,
  defaultPath: string,
  window: DesktopWindow | undefined,
  forceExtension?: string,
): Promise<string> {
  const chosen = await getDesktop()
    .dialogs.save({ title, defaultPath }, window)
    .catch((error) => {
      throw new Error(`USER_CANCELLED: SAVE_DIALOG_FAILED: ${messageOf(error)}`);
    });
  if (!chosen) throw new Error('USER_CANCELLED: user cancelled save confirmation');
  const path = forceExtension ? ensureExtension(chosen, forceExtension) : chosen;
  // The dialog has only warned about overwriting the name as it was typed.
  const wouldOverwriteUnasked = path !== chosen && existsSync(path);
  return wouldOverwriteUnasked ? askWhereToSave(title, path, window, forceExtension) : path;
}

/** Moves a file to a name that is free now, which the decision's may no longer be. */
export async function moveToFreePath(
  source: string,
  { rootDir, name }: Pick<BrowserArtifactPathDecision, 'rootDir' | 'name'>,
): Promise<string> {
  mkdirSync(rootDir, { recursive: true });
  const path = resolveCollisionFreePath(rootDir, name);
  // An empty file keeps the name while a large one is copied from another disk.
  writeFileSync(path, '', { flag: 'wx' });
  try {
    await renameAcrossDevicesSafe(source, path);
    return path;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}

/** What events say about a file's folder, whose path they never name. */
export const directoryLabelOf = (isUserPick: boolean) =>
  isUserPick ? 'user-selected' : 'Downloads';

/** What events may say about a saved file. */
export async function describeSavedFile(path: string, userConfirmed: boolean) {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return {
    fileName: basename(path),
    directoryLabel: directoryLabelOf(userConfirmed),
    sizeBytes: (await stat(path)).size,
    sha256: hash.digest('hex'),
    userConfirmed,
  };
}

/** The message of a file error names the path, which the agent is not told. */
export function describeFileError(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? messageOf(error);
}
