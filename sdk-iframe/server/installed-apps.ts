// Finds an app's files under either form of its id, in any layout that a desktop has ever written.
// Nothing is cached, because the desktop installs and promotes apps at any time.
import { existsSync, readdirSync, type Stats, statSync } from 'node:fs';
import { basename, join, posix } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import type { PreviewCandidate } from '../../contracts/authoring/run-events.ts';
import { readAppV2Manifest, readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import { readRelease } from '../../contracts/package/release.ts';
import type { ServerConfig } from './config.ts';

export interface InstalledAppReference {
  /** The id under which the copy was found. */
  appId: string;
  appDir: string;
  entryPath: string;
  manifestPath: string | null;
}

interface LookupOptions {
  /** By default the branch copy comes first. */
  preferMain?: boolean;
}

const entry = 'index.html';

export class InstalledApps {
  readonly #appsRoot: string;
  readonly #draftsRoot: string;

  constructor({ appDataRoot, draftsRoot }: Pick<ServerConfig, 'appDataRoot' | 'draftsRoot'>) {
    this.#appsRoot = appDataRoot;
    this.#draftsRoot = draftsRoot;
  }

  getInstalledAppReference(appId: string, options?: LookupOptions): InstalledAppReference | null {
    const [copy] = this.#findCopies(appId, options);
    if (!copy) return null;
    const manifests = ['kivo.json', 'manifest.json'].map((name) => join(copy.appDir, name));
    const manifestPath = manifests.find(statFile) ?? null;
    return { ...copy, entryPath: join(copy.appDir, entry), manifestPath };
  }

  listNames(): string[] {
    const ids = existsSync(this.#appsRoot) ? readdirSync(this.#appsRoot) : [];
    const apps = ids.map((id) => this.getInstalledAppReference(id));
    return apps.flatMap((app) => (app && readAppV2Manifest(app.appDir)?.name) || []);
  }

  /**
   * Whether the app still has to be promoted by the run that creates it. Until then it has only a
   * branch copy, as has an import that was never edited.
   */
  isUnfinished(appId: string): boolean {
    const best = this.getInstalledAppReference(appId, { preferMain: true });
    return !best || (basename(best.appDir) === 'branch' && !readRelease(best.appDir));
  }

  /** Proves that a delivery landed in the apps root of the desktop that this server serves. */
  verifyInstalledInCurrentClient(
    appId: string,
    options?: LookupOptions,
  ): { ok: true; ref: InstalledAppReference } | { ok: false; error: string } {
    const ref = this.getInstalledAppReference(appId, options);
    if (ref && isReallyWithin(this.#appsRoot, ref.appDir)) return { ok: true, ref };
    const error = ref
      ? `installed app resolved outside current client apps root: ${ref.appDir} (root: ${this.#appsRoot}). Stop the stale SDK server or set KIVO_SDK_IFRAME_PORT to use a fresh port.`
      : `installed app source not found for ${appId}. Checked apps root: ${this.#appsRoot}. Tried subdirs: branch/, main/, root. Reinstall the app or verify the SDK iframe is bound to this userData (GET /api/health → kivostrellRoot, appDataRoot).`;
    return { ok: false, error };
  }

  /** When the branch copy was forked from the main copy. */
  readInstalledBranchBaseAt(appId: string): string | null {
    const meta = idForms(appId)
      .map((id) => readMeta(join(this.#appsRoot, id)))
      .find(Boolean);
    return typeof meta?.branchBaseAt === 'string' ? meta.branchBaseAt : null;
  }

  /** The workspace comes before the installed copies. A path that climbs out is clamped. */
  resolvePreviewFilePath(appId: string, relativePath = entry): string | null {
    const path = posix.normalize(`/${relativePath.replaceAll('\\', '/')}`);
    // Dot entries hold uploads, history and locks, which are not part of the app.
    if (!isSafeId(appId) || appId.startsWith('.') || path.includes('/.')) return null;
    const copies = this.#findCopies(appId).map(({ appDir }) => appDir);
    const root = [join(this.#draftsRoot, appId), ...copies].find(
      (folder) => statFile(join(folder, path)) && isReallyWithin(folder, join(folder, path)),
    );
    return root ? join(root, path) : null;
  }

  /** Only a sign that there is something to show; it doesn't make a run done. */
  getPreviewCandidate(appId: string): PreviewCandidate | null {
    const previewId = this.getInstalledAppReference(appId)?.appId ?? appId;
    const file = this.resolvePreviewFilePath(previewId) ?? this.resolvePreviewFilePath(appId);
    return file && statFile(file)?.size ? { appId: previewId, entry } : null;
  }

  /** The folders that hold the app's pages, best first. */
  #findCopies(requestedId: string, { preferMain = false }: LookupOptions = {}) {
    const copies = preferMain ? ['main', 'branch'] : ['branch', 'main'];
    return idForms(requestedId).flatMap((appId) => {
      const container = join(this.#appsRoot, appId);
      // Earlier versions put the pages straight into the container, or nested it one level deeper.
      const nested = join(this.#appsRoot, 'apps', appId);
      return [
        ...[...copies, ''].map((copy) => join(container, copy)),
        ...['branch', 'main', ''].map((copy) => join(nested, copy)),
      ]
        .filter((appDir) => statFile(join(appDir, entry)))
        .map((appDir) => ({ appId, appDir }));
    });
  }
}

function idForms(appId: string): string[] {
  return [...new Set([appId, toReverseDnsAppId(appId)])].filter(isSafeId);
}

function statFile(path: string): Stats | undefined {
  try {
    const stats = statSync(path, { throwIfNoEntry: false });
    return stats?.isFile() ? stats : undefined;
  } catch {
    return undefined;
  }
}

function readMeta(container: string) {
  try {
    return readJsonRecord(container, 'meta.json');
  } catch {
    return undefined;
  }
}
