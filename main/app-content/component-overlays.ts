// Components are large asset bundles that apps share. An overlay maps a component's files into the
// address space of an app that declares it.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, extname, isAbsolute, join } from 'node:path';
import { isRecord, ownValue } from '../../contracts/records.ts';

export interface ComponentDeclaration extends Record<string, unknown> {
  id: string;
  version: string;
}

interface Overlay {
  component: ComponentDeclaration;
  mount: string[] | undefined;
  source: string[] | undefined;
}

interface OverlayRequest {
  /** Relative to the app's root. */
  path: string;
  manifest: unknown;
  userDataPath: string;
  /** By lower-case extension, with the dot. Other extensions are not served. */
  contentTypes: Readonly<Record<string, string>>;
  fileExists?: (path: string) => boolean;
}

/** Under this folder an app sees the component whose page it runs instead of its own. */
export const COMPONENT_PAGE_MOUNT = '__component-page';

/** In an installed component: the digest of its archive, and the addresses that it was declared with. */
export const COMPONENT_SOURCE_FILE = '.component-source';

interface InstalledContent {
  folder: string;
  sha256: string | undefined;
  addresses: string[];
}

export const componentHome = (userDataPath: string, { id, version }: ComponentDeclaration) =>
  join(userDataPath, 'components', id, version);

/**
 * The first content of a component has the folder of its version. Any other lies beside it, in one that is
 * also named by its digest: no app may run or replace what another has declared.
 */
export function listInstalledContents(home: string): InstalledContent[] {
  const parent = dirname(home);
  const names = existsSync(parent) ? readdirSync(parent) : [];
  return names
    .filter((name) => name === basename(home) || name.startsWith(`${basename(home)}@`))
    .map((name) => join(parent, name))
    .filter((folder) => existsSync(join(folder, COMPONENT_SOURCE_FILE)))
    .map((folder) => {
      const lines = readFileSync(join(folder, COMPONENT_SOURCE_FILE), 'utf8').split('\n');
      const [address = '', sha256, ...others] = lines;
      return { folder, sha256, addresses: [address, ...others] };
    });
}

/** The folder may not exist. */
export function componentFolder(userDataPath: string, component: ComponentDeclaration): string {
  const home = componentHome(userDataPath, component);
  const contents = listInstalledContents(home);
  const own = contents.find(({ addresses }) => addresses.includes(`${component.manifestUrl}`));
  return own?.folder ?? (contents.length > 0 ? `${home}@none` : home);
}

/** The declared components whose id and version are safe as folder names. */
export function listComponents(manifest: unknown): ComponentDeclaration[] {
  return recordsOf(manifest, 'components').filter(
    (entry): entry is ComponentDeclaration =>
      isSafeSegment(entry.id) && isSafeSegment(entry.version),
  );
}

/** The component whose page the app runs instead of its own, with that page's path. */
export function findComponentPage(manifest: unknown) {
  for (const component of listComponents(manifest)) {
    const path = splitRelativePath(component.entry);
    if (path?.length && !component.overlay) return { component, path };
  }
  return undefined;
}

export function resolveComponentOverlayFile(
  request: OverlayRequest,
): { filePath: string; contentType: string } | undefined {
  const { manifest, userDataPath, contentTypes, fileExists = existsSync } = request;
  const path = splitRelativePath(request.path);
  if (!path?.length || path[0] === '__components') return undefined;
  const extension = extname(request.path.trim()).toLowerCase();
  const contentType = extension ? ownValue(contentTypes, extension) : 'application/octet-stream';
  if (!contentType) return undefined;

  for (const { component, mount, source } of listOverlays(manifest)) {
    if (!mount || !source?.length || path.length <= mount.length) continue;
    if (!mount.every((name, index) => path[index] === name)) continue;
    const folder = componentFolder(userDataPath, component);
    const filePath = join(folder, ...source, ...path.slice(mount.length));
    if (fileExists(filePath)) return { filePath, contentType };
  }
  return undefined;
}

function listOverlays(manifest: unknown): Overlay[] {
  const components = listComponents(manifest);
  const own = components.flatMap((component) => {
    const { overlay } = component;
    return isRecord(overlay) ? [toOverlay(component, overlay.mount, overlay.source)] : [];
  });
  const listed = recordsOf(manifest, 'asset_overlays').flatMap((entry) => {
    const component = components.find(
      ({ id, version }) => id === entry.component && version === entry.version,
    );
    return component ? [toOverlay(component, entry.to, entry.from)] : [];
  });
  return [...own, ...listed];
}

function toOverlay(component: ComponentDeclaration, mount: unknown, source: unknown): Overlay {
  return { component, mount: splitMount(mount), source: splitRelativePath(source) };
}

/** Empty for the root; undefined for a path that could leave it. */
function splitRelativePath(value: unknown): string[] | undefined {
  if (typeof value !== 'string') return undefined;
  const path = value.trim().replace(/^\/+/, '');
  if (path.includes('..') || path.includes('\\') || isAbsolute(path)) return undefined;
  return path.split('/').filter((name) => name !== '' && name !== '.');
}

function splitMount(value: unknown): string[] | undefined {
  if (typeof value !== 'string' || value.trim() === '') return [];
  return value.trim().startsWith('/') ? splitRelativePath(value) : undefined;
}

function isSafeSegment(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9][\w.-]*$/.test(value);
}

function recordsOf(manifest: unknown, key: string): Record<string, unknown>[] {
  const list = isRecord(manifest) ? manifest[key] : undefined;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}
