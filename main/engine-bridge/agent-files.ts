// Lets the shell read and write single files in the agent engine's folders.
import { existsSync } from 'node:fs';
import { lstat, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { BUNDLE_NAME_RE } from '../../contracts/engine/limits.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getLegacyKivoAgentAppsRoot, sanitizeAppId } from '../app-home/app-paths.ts';
import { getFlags } from '../core/flags.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { getSeqAllocator } from '../logs/services.ts';
import { getKivoAgentWorkspaceDir, getRunDir } from './engine-folders.ts';

export function registerAgentFiles(): void {
  handleOrReject('kivoagent:read-app-file', readAppFile);
  handle('kivoagent:write-workspace-file', async (fileName, content) => {
    await writeWorkspaceFile(fileName, content);
    return { ok: true };
  });
  handleOrReject('kivoagent:workspace-file-exists', (fileName) => {
    const path = findWorkspacePath(fileName);
    return path !== undefined && path !== getKivoAgentWorkspaceDir() && existsSync(path);
  });
  handleOrReject('kivoagent:get-app-bundle', readAppBundle);
  handle('kivoagent:set-app-bundle', async (appId, bundle) => {
    await writeAppBundle(appId, bundle);
    return { ok: true };
  });
  handle('kivoagent:delete-app-files', async (appId) => {
    if (!appId) return { ok: false };
    await deleteAppFiles(appId);
    return { ok: true };
  });
}

async function readAppFile(appId: string, fileName: string): Promise<string | null> {
  const tag = '[kivoagent:read-app-file]';
  if (!appId || !fileName || /[/\\]|\.\./.test(fileName)) {
    console.warn(`${tag} refused: appId=${appId} file=${fileName}`);
    return null;
  }
  try {
    const path = join(getRunDir(appId), fileName);
    // Refuse symbolic links, which could point anywhere.
    if (!(await lstat(path)).isFile()) return null;
    return await readFile(path, 'utf8');
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    if (!isMissing) console.warn(`${tag} ${appId}/${fileName}: ${messageOf(error)}`);
    return null;
  }
}

async function writeWorkspaceFile(fileName: string, content: string): Promise<void> {
  if (!isWorkspaceName(fileName)) throw new Error('Invalid filename');
  const path = findWorkspacePath(fileName);
  if (!path) throw new Error('Path traversal');
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
}

const isWorkspaceName = (name: string) => name !== '' && !/\\|\.\./.test(name);

/** Undefined for a name that leads out of the workspace, directly or through a symbolic link. */
function findWorkspacePath(fileName: string): string | undefined {
  if (!isWorkspaceName(fileName)) return undefined;
  const workspaceDir = getKivoAgentWorkspaceDir();
  const path = resolve(workspaceDir, fileName);
  return isReallyWithin(workspaceDir, path) ? path : undefined;
}

/** Kept outside the apps root: storing a bundle choice must not create an app container. */
const getBundlesRoot = () => join(getKivoAgentWorkspaceDir(), 'app-bundles');

function resolveAppBundleFile(appId: string): string | undefined {
  const name = folderNameOf(appId);
  return name && join(getBundlesRoot(), name, 'bundle');
}

/** Undefined for an id that would name the apps root or a folder above it. */
function folderNameOf(appId: string): string | undefined {
  const name = sanitizeAppId(appId);
  return /^\.*$/.test(name) ? undefined : name;
}

export async function readAppBundle(appId: string): Promise<string | null> {
  const file = resolveAppBundleFile(appId);
  try {
    if (!file || !existsSync(file) || (await isBehindLink(file))) return null;
    const bundle = (await readFile(file, 'utf8')).trim();
    return BUNDLE_NAME_RE.test(bundle) ? bundle : null;
  } catch (error) {
    console.warn('[kivoagent-bridge] get-app-bundle failed:', error);
    return null;
  }
}

async function writeAppBundle(appId: string, given: unknown): Promise<void> {
  const bundle = typeof given === 'string' ? given.trim() : '';
  if (!BUNDLE_NAME_RE.test(bundle)) throw new Error('Invalid bundle name');
  const file = resolveAppBundleFile(appId);
  if (!file) throw new Error('Invalid appId');
  const refuseLink = async (path: string, what: string) => {
    if (await isBehindLink(path)) throw new Error(`Refusing to follow symlinked ${what}`);
  };
  await refuseLink(dirname(file), 'path component');
  await mkdir(dirname(file), { recursive: true });
  await refuseLink(dirname(file), 'path component (race)');
  await refuseLink(file, 'bundle file');
  await atomicWrite(file, `${bundle}\n`);
}

/** Whether the path, or a folder on the way to it from the bundles' root, is a symbolic link. */
async function isBehindLink(path: string): Promise<boolean> {
  let reached = getBundlesRoot();
  for (const part of ['', ...relative(reached, path).split(sep)]) {
    reached = join(reached, part);
    const entry = await lstat(reached).catch(() => undefined);
    if (entry?.isSymbolicLink()) return true;
  }
  return false;
}

async function deleteAppFiles(appId: string): Promise<void> {
  const name = folderNameOf(appId);
  if (!name) throw new Error('Invalid appId');
  // With the redirect on, the files were already deleted with the app's container.
  if (getFlags().KIVOAGENT_APPDIR_REDIRECT) getSeqAllocator().reset(appId);
  else await rm(join(getLegacyKivoAgentAppsRoot(), name), { recursive: true, force: true });
}
