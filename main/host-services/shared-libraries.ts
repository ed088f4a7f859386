// The browser libraries that ship with the desktop, kept in memory for the pages of apps.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Libraries with many files of their own have folders here, which are served from disk. */
export const sharedLibraryFolder = fileURLToPath(
  new URL('../../build/shared-libs/', import.meta.url),
);

const loaded = new Map<string, Uint8Array>();
let loading: Promise<void> | undefined;

export function ensureLibsLoaded(): Promise<void> {
  loading ??= loadLibraries().catch((error) =>
    console.warn('[shared-lib] not all libraries were loaded:', error),
  );
  return loading;
}

export async function getSharedLibrary(fileName: string): Promise<Uint8Array | undefined> {
  await ensureLibsLoaded();
  return loaded.get(fileName);
}

/** For hosts that put a library's text into a page themselves. */
export async function readSharedLibrary(fileName: string): Promise<string | null> {
  if (!isPlainFileName(fileName)) return null;
  try {
    return await readFile(join(sharedLibraryFolder, fileName), 'utf8');
  } catch {
    console.warn('[shared-lib] File not found:', fileName);
    return null;
  }
}

export function isPlainFileName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && !/[/\\\0]|\.\./.test(name);
}

async function loadLibraries(): Promise<void> {
  for (const entry of await readdir(sharedLibraryFolder, { withFileTypes: true })) {
    if (!entry.isFile() || !/\.(?:js|mjs|css)$/.test(entry.name)) continue;
    loaded.set(entry.name, await readFile(join(sharedLibraryFolder, entry.name)));
  }
}
