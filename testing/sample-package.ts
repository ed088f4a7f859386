// Builds `.kivo` packages and installs them, for tests.
import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { zipSync } from 'fflate';
import { closeAppIndex } from '../main/app-index/index-database.ts';
import { listShadowEntries, removeShadowEntry } from '../main/app-index/shadow-registry.ts';
import { getUserDataDir } from '../main/core/paths.ts';
import type { InstallRequest } from '../main/install/install-service.ts';
import { closeRuntimeJobScheduler } from '../main/runtime/services.ts';

export const sampleAppId = 'app.local.sample';

type Files = Record<string, string | Uint8Array>;

export const sha256 = (content: string | Uint8Array) =>
  createHash('sha256').update(content).digest('hex');

/**
 * The files of a valid package whose page reads "v" and its version, with their manifest. All versions of
 * an id share a lineage.
 */
export function sampleFiles(manifest: Record<string, unknown> = {}, extra: Files = {}): Files {
  const { version = '1.0.0', id = sampleAppId } = manifest;
  const files = { 'index.html': `v${version}`, ...extra };
  const entries = Object.entries(files).map(([path, content]) => ({
    path,
    sha256: sha256(content),
    size: Buffer.byteLength(content),
  }));
  const meta = { dna_id: `family of ${id}` };
  const base = { schema_version: 2, id, name: 'Sample', entry: 'index.html', meta };
  return { 'manifest.json': JSON.stringify({ ...base, version, entries, ...manifest }), ...files };
}

/** The package's files without one of them, which its manifest doesn't list either. */
export function withoutFile(allFiles: Files, path: string): Files {
  const { [path]: _, ...files } = allFiles;
  const manifest = JSON.parse(`${files['manifest.json']}`);
  const entries = manifest.entries.filter((entry: { path: string }) => entry.path !== path);
  return { ...files, 'manifest.json': JSON.stringify({ ...manifest, entries }) };
}

/** The same files give the same bytes at any time. */
export function zipOf(files: Files): Buffer {
  const entries = Object.entries(files).map(([path, content]) => [path, Buffer.from(content)]);
  return Buffer.from(zipSync(Object.fromEntries(entries), { mtime: '2026-01-01' }));
}

/** Saves the bytes in the user-data folder and returns the request that installs them. */
export function requestFor(bytes: Uint8Array, more: Partial<InstallRequest> = {}): InstallRequest {
  const artifactPath = join(getUserDataDir(), 'downloads', `${randomUUID()}.kivo`);
  writeFiles('', { [artifactPath]: bytes });
  const checksum = `sha256:${sha256(bytes)}`;
  return { origin: 'import', artifactPath, checksum, name: 'Sample', ...more };
}

export function writeFiles(folder: string, files: Files): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

/** Every file below the folder, by relative path; none if the folder is missing. */
export function readFiles(folder: string): Record<string, string> {
  try {
    const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => !entry.isDirectory())
      .map((entry) => join(entry.parentPath, entry.name));
    return Object.fromEntries(
      paths.map((path) => [
        relative(folder, path).replaceAll('\\', '/'),
        readFileSync(path, 'utf8'),
      ]),
    );
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw error;
  }
}

/** Drops what the process remembers about installed apps, as its exit would. */
export function forgetInstalledApps(): void {
  for (const { app_id } of listShadowEntries()) removeShadowEntry(app_id);
  closeAppIndex();
  closeRuntimeJobScheduler();
}
