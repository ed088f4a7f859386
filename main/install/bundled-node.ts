// Finds the Node executable that runs code shipped by apps.
import { readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

interface BundledNodeSpawn {
  bin: string;
  /** To be added to the child's environment. */
  env: Record<string, string>;
  source: 'env' | 'bundled' | 'desktop-fallback';
  version: string;
}

const defaultResourcesDir = fileURLToPath(new URL('../../resources', import.meta.url));

/** Never fails and starts no process. */
export function getBundledNodeSpawn(resourcesDir = defaultResourcesDir): BundledNodeSpawn {
  const override = process.env.KIVOSTRELL_BUNDLED_NODE;
  if (override && isFile(override)) {
    return { bin: override, env: {}, source: 'env', version: readVersion(override) };
  }
  const name = process.platform === 'win32' ? 'node.exe' : 'node';
  const bin = ['node', 'node/bin', '']
    .map((folder) => join(resourcesDir, folder, name))
    .find(isFile);
  if (bin) return { bin, env: {}, source: 'bundled', version: readVersion(bin) };
  // The main process is plain Node, so its executable serves as it is.
  const version = process.versions.node;
  return { bin: process.execPath, env: {}, source: 'desktop-fallback', version };
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function readVersion(bin: string): string {
  try {
    return readFileSync(join(dirname(bin), '..', 'VERSION'), 'utf8').trim() || 'unknown';
  } catch {
    return 'unknown';
  }
}
