// What the share host reads of an app: its folder, its manifest, and which files are public.
import { statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { matchesGlob } from '../../contracts/manifest/globs.ts';
import {
  type AppSharingCapabilities,
  SHARE_MODES,
  type ShareMode,
} from '../../contracts/manifest/types.ts';
import { isMereAttachment } from '../../contracts/package/attachments.ts';
import { isPrivateFile, isRuntimeStripped } from '../../contracts/package/paths.ts';
import { isOneOf, isRecord, isText } from '../../contracts/records.ts';
import { findFileInside } from '../app-content/files.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { getAppContainerDir } from '../app-home/app-paths.ts';
import { resolveMount } from '../app-home/staging-mounts.ts';
import { findServerEntry } from '../mcp-proxy/tool-declarations.ts';

/** In an older layout the app's files lie directly in its container, beside these. */
const containerEntries = /^(meta\.json$|(main|branch)([.~-][^/]*)?\/)/;

/** Visitors get the stable copy, not the one being edited. */
function resolveSharedFolder(appId: string): string | undefined {
  return resolveMount(appId) ?? resolveAppRuntimeDirPath(appId, 'main') ?? undefined;
}

/** Another one after each merge or update. */
export function identifySharedCopy(appId: string): unknown {
  const folder = resolveSharedFolder(appId);
  return folder && statSync(folder, { throwIfNoEntry: false })?.ino;
}

export function readSharedManifest(appId: string): Record<string, unknown> {
  const folder = resolveSharedFolder(appId);
  return (folder && readServedManifest(folder)) || {};
}

export function readSharingLimits(appId: string): {
  concurrencyLimit: unknown;
  declaredMode?: ShareMode | undefined;
  capabilities?: AppSharingCapabilities;
} {
  const { sharing } = readSharedManifest(appId);
  const { concurrency_limit, share_mode, capabilities } = isRecord(sharing) ? sharing : {};
  const limits = {
    concurrencyLimit: concurrency_limit,
    declaredMode: isOneOf(SHARE_MODES, share_mode) ? share_mode : undefined,
  };
  if (!isRecord(capabilities)) return limits;
  // The manifest may never have been validated. A lone value counts as a list of one.
  const list = (value: unknown) => (value === undefined ? value : [value].flat().filter(isText));
  return {
    ...limits,
    capabilities: {
      rpc_methods: list(capabilities.rpc_methods),
      storage_key_prefixes: list(capabilities.storage_key_prefixes),
      http_serve_globs: list(capabilities.http_serve_globs),
    },
  };
}

/** The real path of a file that visitors may get. `rawPath` is still percent-encoded. */
export async function findPublicFile(
  { appId, capabilities }: { appId: string; capabilities?: AppSharingCapabilities },
  rawPath: string,
): Promise<string | undefined> {
  const folder = resolveSharedFolder(appId);
  const path = decodePath(rawPath);
  if (!folder || path === undefined) return undefined;
  const globs = capabilities?.http_serve_globs;
  // The app's server runs on this computer only, and its code may hold what no visitor should read.
  const server = findServerEntry(folder)?.script;
  const isPublic = (name: string) =>
    join(folder, name).toLowerCase() !== server?.toLowerCase() &&
    !isPrivate(name.toLowerCase(), folder === getAppContainerDir(appId)) &&
    (globs?.some((glob) => matchesGlob(name, glob)) ?? true);
  const file = isPublic(path) ? await findFileInside(folder, path.split('/')) : undefined;
  if (!file) return undefined;
  // A link, or another spelling of the name, must not lead to a private file.
  const realName = relative(await realpath(folder), file).replaceAll(sep, '/');
  return isPublic(realName) && !isMereAttachment(folder, realName) ? file : undefined;
}

function decodePath(rawPath: string): string | undefined {
  try {
    const path = decodeURIComponent(rawPath).replace(/^\/+/, '');
    if (/[\\:\0]/.test(path)) return undefined;
    return path === '' || path.endsWith('/') ? `${path}index.html` : path;
  } catch {
    return undefined;
  }
}

function isPrivate(path: string, isInContainer: boolean): boolean {
  return (
    /(^|\/)\./.test(path) ||
    isPrivateFile(path) ||
    path.startsWith('share-storage.db') ||
    isRuntimeStripped(path) ||
    (isInContainer && containerEntries.test(path))
  );
}
