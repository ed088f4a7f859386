// Reads the copy of an app that is published.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { isRecord, isText } from '../../contracts/records.ts';
import { getAppContainerDir, resolveAppDir, resolveInside } from '../app-home/app-paths.ts';

/** An id that consists only of dots would name a folder outside the apps root. */
export const isAppId = (value: unknown): value is string => isText(value) && /[^.]/.test(value);

/** The main copy, else the branch copy, else the container of an app in the flat layout. */
export function resolveAppDirForOutbound(appId: string): string {
  if (!isAppId(appId)) throw new Error('invalid app id');
  const branch = resolveAppDir(appId);
  return (
    [resolveAppDir(appId, 'main'), branch, getAppContainerDir(appId)].find(hasManifest) ?? branch
  );
}

export const hasManifest = (folder: string) => existsSync(join(folder, 'manifest.json'));

/** Undefined if the app has none. Throws if it is malformed. */
export function readOutboundManifest(appId: string): Record<string, unknown> | undefined {
  const folder = resolveAppDirForOutbound(appId);
  if (!hasManifest(folder)) return undefined;
  const manifest: unknown = JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8'));
  if (!isRecord(manifest)) throw new Error('manifest.json is not an object');
  return manifest;
}

export function statOutboundPage(appId: string) {
  return statSync(join(resolveAppDirForOutbound(appId), 'index.html'), { throwIfNoEntry: false });
}

export function getAppMtime(appId: string): { ok: true; mtime: number } | { ok: false } {
  try {
    const page = statOutboundPage(appId);
    return page ? { ok: true, mtime: page.mtimeMs } : { ok: false };
  } catch {
    return { ok: false };
  }
}

export function readIcon(appId: string) {
  const manifest = readOutboundManifest(appId);
  if (!manifest) throw new Error('no manifest.json');
  const { icon_svg, icon, color } = manifest;
  return {
    ok: true as const,
    icon_svg: isText(icon_svg) ? icon_svg : readIconFile(resolveAppDirForOutbound(appId), icon),
    icon_color: isText(color) ? color : '',
  };
}

/** Only the inner markup: the icon tile brings its own `svg` element. */
function readIconFile(folder: string, icon: unknown): string {
  const path = isRecord(icon) && isText(icon.svg) && resolveInside(folder, icon.svg);
  if (!path || !existsSync(path) || !isReallyWithin(folder, path)) return '';
  return readFileSync(path, 'utf8')
    .replace(/^[\s\S]*?<svg\b[^>]*(>|$)/i, (start, end) => (end ? '' : start))
    .replace(/<\/svg>\s*$/i, '')
    .trim();
}
