// Files that app pages download go to the user's downloads folder, without a dialog.
import { existsSync, mkdirSync } from 'node:fs';
import { basename, join, parse } from 'node:path';
import type { Download } from '@kivostrell/desktop-runtime/interface';
import { isUnattended } from '../app-access/unattended.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { getDesktop } from '../core/desktop.ts';
import { getDownloadsFolder } from '../core/downloads-folder.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';

const MAX_NAME_LENGTH = 200;
const MAX_EXTENSION_LENGTH = 20;
/** Linux allows 255 bytes, and a Chinese character takes three. The rest is for a number. */
const MAX_NAME_BYTES = process.platform === 'linux' ? 240 : Number.POSITIVE_INFINITY;

/** Running downloads have no file yet, but their names are taken. */
const reservedPaths = new Set<string>();

export function chooseDownloadPath(download: Download, appId: string): string {
  const name = sanitizeDownloadFilename(download.suggestedName);
  if (!isUnattended(appId)) {
    // The page never learns how it ended, and has told the user where to find the file.
    download.once('done', ({ state }) => {
      if (state !== 'completed') void reportFailure(appId, name);
    });
    return reserveDownloadPath(download, name, '[KivoAppView] download');
  }
  // A test's clicks must not fill the user's folder. The self-test looks for output here.
  const folder = join(appFilesDir(appId), 'test-downloads');
  mkdirSync(folder, { recursive: true });
  return join(folder, limitBytes(name));
}

const failureTexts = {
  en: (app: string, file: string) => ({
    title: `${app}: the download failed`,
    body: `${file} is not in your Downloads folder. Check that there is room on the disk, then try again.`,
  }),
  zh: (app: string, file: string) => ({
    title: `${app}：下载失败`,
    body: `${file} 未保存到下载文件夹。请检查磁盘空间，然后重试。`,
  }),
};

async function reportFailure(appId: string, fileName: string): Promise<void> {
  const locale = await readMainWindowLocale();
  getDesktop().notify(failureTexts[locale](nameOfApp(appId, locale), fileName));
}

/**
 * A free path in the downloads folder, taken until the download ends. `name` must be sanitized. The line
 * that logs the end begins with `logTag`.
 */
export function reserveDownloadPath(download: Download, name: string, logTag: string): string {
  const folder = getDownloadsFolder();
  mkdirSync(folder, { recursive: true });
  const path = resolveCollisionFreePath(folder, limitBytes(name));
  reservedPaths.add(path);
  download.once('done', ({ state }) => {
    reservedPaths.delete(path);
    console.log(`${logTag} ${state}: ${basename(path)}`);
  });
  return path;
}

/** Never the path of an existing file or of a running download. */
export function resolveCollisionFreePath(folder: string, name: string): string {
  const { name: stem, ext: extension } = parse(name);
  let path = join(folder, name);
  for (let number = 1; reservedPaths.has(path) || existsSync(path); number++) {
    path = join(folder, `${stem} (${number})${extension}`);
  }
  return path;
}

export function sanitizeDownloadFilename(suggested: string): string {
  let name = suggested
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
    .replace(/[\u0000-\u001f]/g, '')
    .replace(/[/\\]+|[<>:"|?*]/g, '_')
    .replace(/(?<![. ])[. ]+$/, '')
    .trim();
  const { stem, extension } = splitExtension(name);
  if (/^(?:CON|PRN|AUX|NUL|COM[1-9]|LPT[1-9])$/i.test(stem)) name = `_${name}`;
  if (name.length > MAX_NAME_LENGTH) {
    const kept = extension.slice(0, MAX_EXTENSION_LENGTH);
    name = name.slice(0, MAX_NAME_LENGTH - kept.length) + kept;
  }
  return name || `kivostrell-${Date.now()}`;
}

function limitBytes(name: string): string {
  if (Buffer.byteLength(name) <= MAX_NAME_BYTES) return name;
  const { stem, extension } = splitExtension(name);
  const kept = extension.slice(0, MAX_EXTENSION_LENGTH);
  const room = new Uint8Array(MAX_NAME_BYTES - Buffer.byteLength(kept));
  return stem.slice(0, new TextEncoder().encodeInto(stem, room).read) + kept;
}

function splitExtension(name: string) {
  const extension = /\.[^.]+$/.exec(name)?.[0] ?? '';
  return { stem: name.slice(0, name.length - extension.length), extension };
}
