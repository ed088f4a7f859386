// Downloads the components that a manifest declares. A declaration's `manifestUrl` names a JSON
// file: { "url": ZIP archive, "sha256": its digest in hex, "requiredFiles"?: paths in it }.
import { createHash } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import { openPromise } from 'yauzl';
import { isRecord, isText } from '../../../contracts/records.ts';
import {
  type ComponentDeclaration,
  componentFolder,
  listComponents,
} from '../../app-content/component-overlays.ts';
import { resolveInside } from '../../app-home/app-paths.ts';
import { fetchChecked } from '../../core/network.ts';
import { readTextIfThere } from '../../core/read-text.ts';

export interface ComponentProgress {
  phase: 'manifest' | 'cached' | 'download' | 'verify' | 'extract' | 'validate' | 'ready';
  receivedBytes?: number;
  totalBytes?: number;
  percent?: number;
}

type Report = (progress: ComponentProgress) => void;

interface Release {
  url: string;
  sha256: string;
  requiredFiles: string[];
}

/** Records where an installed component came from. */
const SOURCE_FILE = '.component-source';
const MAX_UNPACKED_BYTES = 4 * 2 ** 30;
const MANIFEST_TIMEOUT_MS = 30_000;
/** Limits the silence, not the download: a component can be large and the line slow. */
const MAX_SILENCE_MS = 30_000;
const PROGRESS_INTERVAL_MS = 100;

/** By folder: apps that need the same component take turns, and the later ones find it installed. */
const installations = new Map<string, Promise<unknown>>();

export async function ensureManifestComponents(
  manifest: unknown,
  { userDataPath, onProgress }: { userDataPath: string; onProgress: Report },
): Promise<void> {
  for (const component of listComponents(manifest)) {
    const folder = componentFolder(userDataPath, component);
    const ensure = () => ensureComponent(component, folder, onProgress);
    const installation = (installations.get(folder) ?? Promise.resolve()).then(ensure, ensure);
    installations.set(folder, installation);
    await installation;
  }
}

async function ensureComponent(component: ComponentDeclaration, folder: string, report: Report) {
  const { id, version, manifestUrl } = component;
  if (!isText(manifestUrl)) throw new Error(`Component ${id} has no manifestUrl`);
  const source = await readTextIfThere(join(folder, SOURCE_FILE));
  const [installedUrl, installedSha256] = source?.split('\n') ?? [];
  if (installedUrl === manifestUrl) return report({ phase: 'cached' });

  report({ phase: 'manifest' });
  const release = await fetchRelease(manifestUrl);
  if (installedSha256 === release.sha256) return report({ phase: 'cached' });
  // All apps share the folder, so one app must neither run nor replace another's different files.
  if (source) throw new Error(`Component ${id} ${version} is installed with different content`);

  await mkdir(dirname(folder), { recursive: true });
  const staging = await mkdtemp(join(dirname(folder), '.installing-'));
  try {
    const [archive, unpacked] = [join(staging, 'archive.zip'), join(staging, 'files')];
    const sha256 = await download(release.url, archive, report);
    report({ phase: 'verify' });
    if (sha256 !== release.sha256) throw new Error(`Component ${id} does not match its checksum`);
    report({ phase: 'extract' });
    await extract(archive, unpacked);
    report({ phase: 'validate' });
    const missing = release.requiredFiles.find((path) => !existsSync(join(unpacked, path)));
    if (missing) throw new Error(`Component ${id} lacks ${missing}`);
    await writeFile(join(unpacked, SOURCE_FILE), `${manifestUrl}\n${sha256}`);
    await rm(folder, { recursive: true, force: true });
    await renameWithRetry(unpacked, folder);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
  report({ phase: 'ready' });
}

async function fetchRelease(manifestUrl: string): Promise<Release> {
  const response = await fetchSecurely(manifestUrl, AbortSignal.timeout(MANIFEST_TIMEOUT_MS));
  const release: unknown = await response.json();
  if (!isRecord(release) || !isText(release.url) || !isText(release.sha256)) {
    throw new Error(`${manifestUrl} must name "url" and "sha256"`);
  }
  return {
    url: new URL(release.url, manifestUrl).href,
    sha256: release.sha256.toLowerCase(),
    requiredFiles: Array.isArray(release.requiredFiles) ? release.requiredFiles.filter(isText) : [],
  };
}

async function fetchSecurely(address: string, signal?: AbortSignal): Promise<Response> {
  const response = await fetchChecked(address, requireSecure, signal);
  if (response.ok) return response;
  await response.body?.cancel();
  throw new Error(`Download failed: ${response.status} for ${address}`);
}

function requireSecure({ protocol, hostname, href }: URL): void {
  const isLoopback = hostname === '127.0.0.1' || hostname === 'localhost';
  if (protocol === 'https:' || (protocol === 'http:' && isLoopback)) return;
  throw new Error(`Components need an https address: ${href}`);
}

/** Returns the file's SHA-256. */
async function download(url: string, file: string, report: Report): Promise<string> {
  const silence = new AbortController();
  const stalled = new Error(`Download stalled: ${url}`);
  const timer = setTimeout(() => silence.abort(stalled), MAX_SILENCE_MS);
  const hash = createHash('sha256');
  try {
    const { headers, body } = await fetchSecurely(url, silence.signal);
    const totalBytes = Number(headers.get('content-length'));
    let receivedBytes = 0;
    let reportedAt = 0;
    await pipeline(async function* () {
      for await (const chunk of body ?? []) {
        timer.refresh();
        hash.update(chunk);
        receivedBytes += chunk.length;
        if (Date.now() - reportedAt >= PROGRESS_INTERVAL_MS) {
          reportedAt = Date.now();
          const percent = totalBytes ? Math.floor((100 * receivedBytes) / totalBytes) : undefined;
          report({ phase: 'download', receivedBytes, totalBytes, percent });
        }
        yield chunk;
      }
    }, createWriteStream(file));
  } finally {
    clearTimeout(timer);
  }
  return hash.digest('hex');
}

/** Every entry becomes a plain file, so the archive cannot plant links. */
async function extract(archive: string, folder: string): Promise<void> {
  await mkdir(folder);
  const zip = await openPromise(archive);
  let unpackedBytes = 0;
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName.endsWith('/')) continue;
    const file = resolveInside(folder, entry.fileName);
    if (!file) throw new Error(`Unsafe path in component: ${entry.fileName}`);
    unpackedBytes += entry.uncompressedSize;
    if (unpackedBytes > MAX_UNPACKED_BYTES) throw new Error('The component is too large');
    await mkdir(dirname(file), { recursive: true });
    await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(file));
  }
}
