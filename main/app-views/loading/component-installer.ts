// Downloads the components that a manifest declares. A declaration's `manifestUrl` names a JSON
// file: { "url": ZIP archive, "sha256": its digest in hex, "requiredFiles"?: paths in it }.
import { createHash } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import { appendFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import { openPromise } from 'yauzl';
import { isRecord, isText } from '../../../contracts/records.ts';
import {
  COMPONENT_SOURCE_FILE,
  type ComponentDeclaration,
  componentHome,
  listComponents,
  listInstalledContents,
} from '../../app-content/component-overlays.ts';
import type { NetworkRights } from '../../app-content/network-policy.ts';
import { resolveInside } from '../../app-home/app-paths.ts';
import { fetchForApp } from '../../core/network.ts';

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

const MAX_MANIFEST_LENGTH = 2 ** 20;
const MAX_ARCHIVE_BYTES = 2 * 2 ** 30;
const MAX_UNPACKED_BYTES = 4 * 2 ** 30;
const MANIFEST_TIMEOUT_MS = 30_000;
/** Limits the silence, not the download: a component can be large and the line slow. */
const MAX_SILENCE_MS = 30_000;
const PROGRESS_INTERVAL_MS = 100;

/** By home: apps that need the same component take turns, and the later ones find it installed. */
const installations = new Map<string, Promise<unknown>>();

interface InstallContext {
  userDataPath: string;
  onProgress: Report;
  /** Of the app that declares the components. */
  network: NetworkRights;
  /** Aborted when nobody waits for the app any more. */
  signal: AbortSignal;
}

export async function ensureManifestComponents(
  manifest: unknown,
  context: InstallContext,
): Promise<void> {
  for (const component of listComponents(manifest)) {
    const home = componentHome(context.userDataPath, component);
    const ensure = () => ensureComponent(component, home, context);
    const installation = (installations.get(home) ?? Promise.resolve()).then(ensure, ensure);
    installations.set(home, installation);
    await installation;
  }
}

async function ensureComponent(
  component: ComponentDeclaration,
  home: string,
  context: InstallContext,
) {
  const { id, manifestUrl } = component;
  const { onProgress: report } = context;
  if (!isText(manifestUrl)) throw new Error(`Component ${id} has no manifestUrl`);
  const contents = listInstalledContents(home);
  if (contents.some(({ addresses }) => addresses.includes(manifestUrl))) {
    return report({ phase: 'cached' });
  }

  report({ phase: 'manifest' });
  const release = await fetchRelease(manifestUrl, context);
  const same = contents.find(({ sha256 }) => sha256 === release.sha256);
  if (same) {
    await appendFile(join(same.folder, COMPONENT_SOURCE_FILE), `\n${manifestUrl}`);
    return report({ phase: 'cached' });
  }

  await mkdir(dirname(home), { recursive: true });
  const staging = await mkdtemp(join(dirname(home), '.installing-'));
  try {
    const [archive, unpacked] = [join(staging, 'archive.zip'), join(staging, 'files')];
    const sha256 = await download(release.url, archive, context);
    report({ phase: 'verify' });
    if (sha256 !== release.sha256) throw new Error(`Component ${id} does not match its checksum`);
    report({ phase: 'extract' });
    await extract(archive, unpacked);
    report({ phase: 'validate' });
    const missing = release.requiredFiles.find((path) => !existsSync(join(unpacked, path)));
    if (missing) throw new Error(`Component ${id} lacks ${missing}`);
    await writeFile(join(unpacked, COMPONENT_SOURCE_FILE), `${manifestUrl}\n${sha256}`);
    const folder = contents.length > 0 ? `${home}@${sha256}` : home;
    await rm(folder, { recursive: true, force: true });
    await renameWithRetry(unpacked, folder);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
  report({ phase: 'ready' });
}

async function fetchRelease(manifestUrl: string, context: InstallContext): Promise<Release> {
  const limit = AbortSignal.timeout(MANIFEST_TIMEOUT_MS);
  const { body } = await fetchSecurely(manifestUrl, context, limit);
  let text = '';
  for await (const chunk of body?.pipeThrough(new TextDecoderStream()) ?? []) {
    text += chunk;
    if (text.length > MAX_MANIFEST_LENGTH) throw new Error(`${manifestUrl} is too large`);
  }
  const release: unknown = JSON.parse(text);
  if (!isRecord(release) || !isText(release.url) || !isText(release.sha256)) {
    throw new Error(`${manifestUrl} must name "url" and "sha256"`);
  }
  return {
    url: new URL(release.url, manifestUrl).href,
    sha256: release.sha256.toLowerCase(),
    requiredFiles: Array.isArray(release.requiredFiles) ? release.requiredFiles.filter(isText) : [],
  };
}

/** The app has chosen the address, so it gets no further than the app itself. */
async function fetchSecurely(
  address: string,
  { network, signal }: InstallContext,
  limit: AbortSignal,
): Promise<Response> {
  if (network.isOff) throw new Error("The app's network is switched off");
  const init = { signal: AbortSignal.any([signal, limit]) };
  const response = await fetchForApp(address, init, network.capabilities, requireSecure);
  if (response.ok) return response;
  await response.body?.cancel();
  throw new Error(`Download failed: ${response.status} for ${address}`);
}

function requireSecure({ protocol, href }: URL): void {
  if (protocol !== 'https:') throw new Error(`Components need an https address: ${href}`);
}

/** Returns the file's SHA-256. */
async function download(url: string, file: string, context: InstallContext): Promise<string> {
  const silence = new AbortController();
  const stalled = new Error(`Download stalled: ${url}`);
  const timer = setTimeout(() => silence.abort(stalled), MAX_SILENCE_MS);
  const hash = createHash('sha256');
  try {
    const { headers, body } = await fetchSecurely(url, context, silence.signal);
    const totalBytes = Number(headers.get('content-length'));
    let receivedBytes = 0;
    let reportedAt = 0;
    await pipeline(async function* () {
      for await (const chunk of body ?? []) {
        timer.refresh();
        hash.update(chunk);
        receivedBytes += chunk.length;
        if (receivedBytes > MAX_ARCHIVE_BYTES) throw new Error('The component is too large');
        if (Date.now() - reportedAt >= PROGRESS_INTERVAL_MS) {
          reportedAt = Date.now();
          const percent = totalBytes ? Math.floor((100 * receivedBytes) / totalBytes) : undefined;
          context.onProgress({ phase: 'download', receivedBytes, totalBytes, percent });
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
