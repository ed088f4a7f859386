// The user picks files and folders; the shell page can then read and write only those.
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { DesktopWindow, FileFilter, Page } from '@kivostrell/desktop-runtime/interface';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { resolveRealPath } from '@kivostrell/node-kit/path-containment';
import type { PickedFile, PickedPath, SavePlace } from '../../contracts/ipc/host-services.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { approvePath, findAllowedPath, isPathApproved } from './path-approvals.ts';

const mebibyte = 1024 * 1024;
export const MAX_FILE_READ_SIZE = 50 * mebibyte;
const MAX_FILE_WRITE_SIZE = 2048 * mebibyte;
const maxListedFiles = 500;

const notApproved = 'Path not approved — must be selected via file dialog first';

interface Asker {
  window: DesktopWindow | undefined;
  /** In which the user may have clicked for the dialog. */
  page: Page | undefined;
}

const ofShell = (): Asker => ({ window: getMainWindow(), page: getMainWindow()?.page });

/** `appId` names the app for which the user picks. */
export async function pickPath(
  extensions?: string[],
  folder?: boolean,
  appId?: string,
  { window, page: askedBy }: Asker = ofShell(),
): Promise<PickedPath> {
  const source = appId && nameOfApp(appId, await readMainWindowLocale());
  const filters = folder ? undefined : fileFilters(extensions);
  const kind = folder ? 'folder' : 'file';
  const [path] = await getDesktop().dialogs.open({ kind, filters, source, askedBy }, window);
  if (!path) return { ok: true, cancelled: true };
  if (folder) return describeFolder(path, appId);
  approvePath(path, appId);
  const { size } = await stat(path);
  const ext = extname(path).toLowerCase();
  return { ok: true, cancelled: false, name: basename(path), size, ext, filePath: path };
}

async function describeFolder(dirPath: string, appId?: string): Promise<PickedPath> {
  const { files, isWhole } = await listFiles(dirPath);
  for (const path of [dirPath, ...files.map((file) => file.filePath)]) approvePath(path, appId);
  const totalSize = files.reduce((sum, file) => sum + file.size, 0);
  const name = basename(dirPath);
  const folder = { name, dirPath, files, totalSize, ...(!isWhole && { truncated: true as const }) };
  return { ok: true, cancelled: false, directory: true, ...folder };
}

/** Stops at 500 files, or when their total size reaches the read limit. Skips what is locked. */
async function listFiles(root: string): Promise<{ files: PickedFile[]; isWhole: boolean }> {
  const files: PickedFile[] = [];
  let listedBytes = 0;
  let isWhole = true;
  const list = async (folder: string, below: string): Promise<void> => {
    const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
      if (folder === root) throw error;
      return [];
    });
    for (const entry of entries) {
      if (!isWhole) return;
      const { name } = entry;
      const filePath = join(folder, name);
      if (entry.isDirectory() && !name.startsWith('.') && name !== 'node_modules') {
        await list(filePath, `${below}${name}/`);
      } else if (entry.isFile()) {
        isWhole = files.length < maxListedFiles && listedBytes < MAX_FILE_READ_SIZE;
        if (!isWhole) return;
        const { size } = await stat(filePath);
        // A file over the limit is never read, and must not hide those after it.
        if (size <= MAX_FILE_READ_SIZE) listedBytes += size;
        files.push({ name, relativePath: below + name, size, filePath });
      }
    }
  };
  await list(root, '');
  return { files, isWhole };
}

export async function chooseSavePlace(
  defaultName?: string,
  extensions?: string[],
): Promise<SavePlace> {
  const { window, page: askedBy } = ofShell();
  const filePath = await getDesktop().dialogs.save(
    { defaultPath: defaultName, filters: fileFilters(extensions), askedBy },
    window,
  );
  if (!filePath) return { ok: true, cancelled: true };
  approvePath(filePath);
  return { ok: true, cancelled: false, filePath, name: basename(filePath) };
}

function fileFilters(extensions: string[] = []): FileFilter[] {
  const all = { name: 'All Files', extensions: ['*'] };
  if (extensions.length === 0) return [all];
  const allowed = extensions.map((extension) => extension.replace(/^\./, ''));
  return [{ name: 'Allowed Files', extensions: allowed }, all];
}

export async function readAllowedFile(path: string): Promise<Buffer> {
  const allowed = findAllowedPath(path);
  if (!allowed) throw new Error(notApproved);
  const { size } = await stat(allowed);
  if (size > MAX_FILE_READ_SIZE) {
    throw new Error(
      `File too large (${inMebibytes(size)} MB). Max ${writeLimit(MAX_FILE_READ_SIZE)}.`,
    );
  }
  return readFile(allowed);
}

export async function writeApprovedFile(
  path: string,
  content: string,
  encoding: 'utf-8' | 'base64',
): Promise<void> {
  if (!isPathApproved(path)) throw new Error(notApproved);
  const size = encoding === 'base64' ? bytesOfBase64(content) : content.length;
  if (size > MAX_FILE_WRITE_SIZE) {
    throw new Error(
      `Content too large (~${inMebibytes(size)} MB). Max ${writeLimit(MAX_FILE_WRITE_SIZE)}.`,
    );
  }
  // A link stays a link, and a replaced file keeps its permissions.
  const target = resolveRealPath(path);
  const replaced = await stat(target).catch(() => undefined);
  const bytes = encoding === 'base64' ? Buffer.from(content, 'base64') : content;
  await atomicWrite(target, bytes, { mode: replaced && replaced.mode & 0o777 });
}

/** The approximate decoded size. */
export function bytesOfBase64(base64: string): number {
  return Math.ceil((base64.length * 3) / 4);
}

const inMebibytes = (bytes: number) => (bytes / mebibyte).toFixed(1);

function writeLimit(bytes: number): string {
  const gibibytes = bytes / (1024 * mebibyte);
  if (gibibytes < 1) return `${bytes / mebibyte} MB`;
  return `${Number.isInteger(gibibytes) ? gibibytes : gibibytes.toFixed(1)} GiB`;
}
