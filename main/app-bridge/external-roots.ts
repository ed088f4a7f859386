// The outside folders that an app's manifest declares, addressed as `ext://<root id>/<path>`.
import { existsSync, lstatSync } from 'node:fs';
import { homedir } from 'node:os';
import { relative, resolve, sep } from 'node:path';
import { resolveRealPath } from '@kivostrell/node-kit/path-containment';
import { expandHome } from '@kivostrell/node-kit/user-folders';
import { externalFileActions } from '../../contracts/app-bridge/actions/files.ts';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { matchesGlob } from '../../contracts/manifest/globs.ts';
import type { ManifestExternalRoot } from '../../contracts/manifest/types.ts';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import { findAnswer, REACHES_FOLDERS } from '../app-access/answers.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import { authorize } from './app-rights.ts';
import { resolveContained } from './contained-files.ts';

type ResolvedRoot = Pick<ManifestExternalRoot, 'access' | 'globs'> & { resolved: string };

const rootsOfApp = new Map<string, Map<string, ResolvedRoot>>();

export function clearExternalRootCache(appId: string): void {
  rootsOfApp.delete(appId);
}

/** The real path of an address. Throws unless one of the app's roots allows this access to it. */
export function resolveExternalPath(appId: string, address: string, use: 'read' | 'write'): string {
  const [, rootId, below] = /^ext:\/\/([^/]+)\/?(.*)$/s.exec(address) ?? [];
  if (!rootId) throw new BridgeError('INVALID_ARGS', 'path must have the form ext://<root>/<path>');
  const deny = (why: string) =>
    new BridgeError('PERMISSION_DENIED', `External root "${rootId}" ${why}`);
  const root = rootsOf(appId).get(rootId);
  if (!root) throw deny('is not declared or not available');
  const path = resolveContained(root.resolved, below || '.');
  if (use === 'read') return path;
  if (root.access !== 'rw') throw deny('is read-only');
  // The real path counts, or a link inside the scope could lead out of it.
  const inRoot = relative(root.resolved, path).replaceAll(sep, '/');
  if (root.globs && !root.globs.some((glob) => matchesGlob(inRoot, glob))) {
    throw deny(`allows no writes to ${inRoot}`);
  }
  return path;
}

/** Whether the app could use this real path through `host.fs`. */
export function isInGrantedFolder(appId: string, path: string, use: 'read' | 'write'): boolean {
  if (!findAnswer(appId, REACHES_FOLDERS)) return false;
  const action = `host.fs.${use}` as const;
  return [...rootsOf(appId)].some(([rootId, { resolved }]) => {
    try {
      authorize(appId, action, externalFileActions[action]);
      return (
        resolveExternalPath(appId, `ext://${rootId}/${relative(resolved, path)}`, use) === path
      );
    } catch {
      return false;
    }
  });
}

function rootsOf(appId: string): Map<string, ResolvedRoot> {
  const known = rootsOfApp.get(appId);
  if (known) return known;
  const roots = new Map<string, ResolvedRoot>();
  for (const root of readAppV2Manifest(resolveServedFolder(appId))?.external_roots ?? []) {
    const resolved = resolveRoot(root);
    if (resolved) roots.set(root.id, { ...root, resolved });
  }
  // The first write makes a missing folder. Until then, a link can still take its place.
  const isFinal = [...roots.values()].every(({ resolved }) => existsSync(resolved));
  if (isFinal) rootsOfApp.set(appId, roots);
  return roots;
}

function resolveRoot({ id, env, default: fallback }: ManifestExternalRoot): string | undefined {
  const rawPath = (env && process.env[env]) || fallback;
  if (!rawPath) return undefined;
  const skip = (why: string) =>
    void console.warn(`[wcv-bridge] external_roots[${id}]: ${why} ${rawPath}`);
  // `resolve` also drops a final slash, with which `lstat` would follow a link.
  const path = resolve(homedir(), expandHome(rawPath));
  try {
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
      return skip('rejecting symlink path');
    }
    return resolveRealPath(path);
  } catch {
    return skip('failed to resolve');
  }
}
