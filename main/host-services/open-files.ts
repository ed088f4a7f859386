// Opens files and links in the user's own programs, and takes screenshots of the shell page.
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Rectangle } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { bytesOfBase64, MAX_FILE_READ_SIZE } from './file-dialogs.ts';
import { createTemporaryFolder, findAllowedPath } from './path-approvals.ts';

const captureWidth = 512;
const captureQuality = 60;

export function showInFolder(path: string): void {
  const allowed = findAllowedPath(path);
  if (allowed) getDesktop().showInFolder(allowed);
}

/** Resolves to what went wrong, or to an empty text. */
export async function openPath(path: string): Promise<string | undefined> {
  const allowed = findAllowedPath(path);
  if (!allowed) return undefined;
  // Not every system says so.
  return existsSync(allowed) ? getDesktop().openPath(allowed) : 'NOT_FOUND';
}

export async function openExternal(url: string): Promise<void> {
  if (/^https?:\/\//.test(url)) await getDesktop().openExternal(url);
}

/** Saves the bytes to a temporary file and opens it. */
export async function saveTemporarilyAndOpen(fileName: string, base64: string): Promise<string> {
  const name = String(fileName).split(/[/\\]/).at(-1)?.replaceAll('..', '_') ?? '';
  if (name === '' || name === '.' || bytesOfBase64(base64) > MAX_FILE_READ_SIZE) return '';
  const path = join(await createTemporaryFolder(), name);
  await writeFile(path, base64, 'base64');
  return getDesktop().openPath(path);
}

export async function captureRegion({ x, y, width, height }: Rectangle): Promise<string | null> {
  const window = getMainWindow();
  if (!window) return null;
  try {
    const screenshot = await window.page.capture({
      area: {
        x: Math.round(x),
        y: Math.round(y),
        width: Math.round(width),
        height: Math.round(height),
      },
      format: 'jpeg',
      quality: captureQuality,
      maxWidth: captureWidth,
    });
    return Buffer.from(screenshot).toString('base64');
  } catch (error) {
    console.error('[capture-region] Failed:', error);
    return null;
  }
}
