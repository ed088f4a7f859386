import { rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import {
  type CliBridgeDiscovery,
  DISCOVERY_FILENAME,
} from '../../contracts/cli-bridge/discovery.ts';
import { API_VERSION } from '../../contracts/cli-bridge/routes.ts';
import { getAppVersion } from '../core/app-version.ts';
import { getUserDataDir } from '../core/paths.ts';

const getDiscoveryFilePath = () => join(getUserDataDir(), DISCOVERY_FILENAME);

/** Never throws: without the file the desktop runs on, but no client finds it. */
export async function writeDiscoveryFile(port: number, token: string): Promise<void> {
  const path = getDiscoveryFilePath();
  // Even if the write fails: an inherited value would lead our children to another desktop.
  process.env.KIVOSTRELL_DISCOVERY_PATH = path;
  const discovery: CliBridgeDiscovery = {
    version: 1,
    port,
    token,
    pid: process.pid,
    apiVersion: API_VERSION,
    desktopVersion: getAppVersion(),
    // The rules for apps are released with the desktop and have no version of their own.
    engineVersion: getAppVersion(),
  };
  try {
    await mkdir(dirname(path), { recursive: true });
    await atomicWrite(path, JSON.stringify(discovery, null, 2), { mode: 0o600 });
    console.log(`[cli-bridge] Discovery file written to ${path}`);
  } catch (error) {
    console.warn('[cli-bridge] Failed to write discovery file:', error);
  }
}

export function removeDiscoveryFile(): void {
  try {
    rmSync(getDiscoveryFilePath(), { force: true });
  } catch {
    // A stale file only makes clients report that the desktop isn't running.
  }
}
