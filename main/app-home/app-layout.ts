// Determines which folder currently serves an app, in any container layout. This is for readers;
// writers use `resolveAppDir`.
import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';
import {
  type AppMode,
  getActiveAppMode,
  getAppContainerDir,
  META_FILENAME,
  resolveAppDir,
  resolveInside,
  sanitizeAppId,
} from './app-paths.ts';

/**
 * `split` is the current layout; the others come from older versions or an interrupted migration.
 */
type AppLayout = 'split' | 'partial-split' | 'legacy-root' | 'empty';

/** `active` is the copy that the user is viewing. */
type RuntimeReadMode = AppMode | 'active';

type ResolvedRuntimeMode = AppMode | 'root';

interface AppLayoutInfo {
  appId: string;
  containerDir: string;
  layout: AppLayout;
  hasMainIndex: boolean;
  hasBranchIndex: boolean;
  hasRootIndex: boolean;
  hasMeta: boolean;
}

interface ResolvedRuntimeDir {
  dir: string;
  mode: ResolvedRuntimeMode;
  layout: AppLayout;
}

export function inspectAppLayout(appId: string): AppLayoutInfo {
  const containerDir = getAppContainerDir(appId);
  const found = {
    hasMainIndex: existsSync(join(containerDir, 'main', 'index.html')),
    hasBranchIndex: existsSync(join(containerDir, 'branch', 'index.html')),
    hasRootIndex: existsSync(join(containerDir, 'index.html')),
    hasMeta: existsSync(join(containerDir, META_FILENAME)),
  };
  return { appId: sanitizeAppId(appId), containerDir, layout: classify(found), ...found };
}

function classify(found: Omit<AppLayoutInfo, 'appId' | 'containerDir' | 'layout'>): AppLayout {
  if (found.hasMainIndex || found.hasBranchIndex) return found.hasMeta ? 'split' : 'partial-split';
  return found.hasRootIndex ? 'legacy-root' : 'empty';
}

/**
 * The wanted copy, else the other one, else the container itself: the first that has a page. A power
 * failure can leave one that is empty or full of zeros, which counts only if there is no other.
 */
export function resolveAppRuntimeDir(
  appId: string,
  mode: RuntimeReadMode = 'active',
): ResolvedRuntimeDir | null {
  const info = inspectAppLayout(appId);
  const wanted = mode === 'active' ? getActiveAppMode(appId) : mode;
  const other = wanted === 'main' ? 'branch' : 'main';
  const hasPage = {
    main: info.hasMainIndex,
    branch: info.hasBranchIndex,
    root: info.hasRootIndex,
  };
  const copies = ([wanted, other, 'root'] as const)
    .filter((copy) => hasPage[copy])
    .map((copy) => ({ mode: copy, dir: join(info.containerDir, copy === 'root' ? '' : copy) }));
  const found = copies.find(({ dir }) => !isEmpty(join(dir, 'index.html'))) ?? copies[0];
  return found ? { ...found, layout: info.layout } : null;
}

/** Also true for a file of zeros, without reading the whole of it. */
function isEmpty(path: string): boolean {
  try {
    const file = openSync(path, 'r');
    const start = Buffer.alloc(1);
    try {
      readSync(file, start);
    } finally {
      closeSync(file);
    }
    return start[0] === 0;
  } catch {
    return false;
  }
}

export function resolveAppRuntimeDirPath(appId: string, mode?: RuntimeReadMode): string | null {
  return resolveAppRuntimeDir(appId, mode)?.dir ?? null;
}

/**
 * The copy that counts now, for the app's page, server, agent, tools, schedules and rights alike. Outside
 * the edit chat that is the stable one. It may not exist.
 */
export const resolveActiveDir = (appId: string): string =>
  resolveAppRuntimeDirPath(appId) ?? resolveAppDir(appId);

/** A file of the copy that serves the app, or null when the path leaves it. */
export function resolveAppRuntimePath(
  appId: string,
  relativePath: string,
  mode?: RuntimeReadMode,
): string | null {
  const dir = resolveAppRuntimeDirPath(appId, mode);
  return dir === null ? null : (resolveInside(dir, relativePath) ?? null);
}
