// Removes what earlier updates left on macOS. Neither function rejects.
import { existsSync, globSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { getDotFolder } from '../../core/paths.ts';
import { BUNDLE_ID, getShipItCacheFolder } from '../installation.ts';

const failedSwap = /bundleFormat|swap.{0,200}fail|EBUSY|spctl|codesign|TeamIdentifier|CSSMERR/i;
const legacyFiles = [
  'updater-fallback.sh',
  'updater-trigger',
  'pending-version.json',
  'updater-fallback.log',
  'updater-fallback.stdout.log',
  'updater-fallback.stderr.log',
];

/** A stale cache makes the swap fail silently. Any other is kept: the helper may be using it. */
export async function maybeCleanShipItCache(): Promise<void> {
  if (process.platform !== 'darwin') return;
  try {
    const folder = getShipItCacheFolder();
    if (!(await isStale(folder))) return;
    console.warn(`[updater] ShipIt cache looks stale — cleaning ${folder}`);
    await rm(folder, { recursive: true, force: true });
  } catch (error) {
    console.warn('[updater] maybeCleanShipItCache failed (non-fatal):', error);
  }
}

async function isStale(folder: string): Promise<boolean> {
  const read = (...names: string[]) => {
    const files = names.map((name) => join(folder, name)).filter((file) => existsSync(file));
    return Promise.all(files.map((file) => readFile(file, 'utf8')));
  };
  const states = await read('ShipItState.json', 'ShipItState.plist');
  const logs = await read('shipit_stderr', 'ShipIt_stderr.log', 'ShipIt_stdout.log');
  const bundles = globSync('update.*/*.app', { cwd: folder });
  return (
    states.some((text) => !/"bundleFormat"|<key>bundleFormat<\/key>/.test(text)) ||
    logs.some((text) => failedSwap.test(text)) ||
    bundles.some((bundle) => !existsSync(join(folder, bundle, 'Contents', 'Info.plist')))
  );
}

/** Older versions finished their updates through a launch agent. */
export async function unloadLegacyLaunchAgent(): Promise<void> {
  if (process.platform !== 'darwin') return;
  const plist = join(homedir(), 'Library', 'LaunchAgents', `${BUNDLE_ID}.updater.plist`);
  if (existsSync(plist)) {
    // First: without its property list the agent would stay registered until the next reboot.
    await systemTools.run('/bin/launchctl', ['unload', plist], { timeoutMs: 3000 }).catch(() => {});
    await remove(plist, 'LaunchAgent');
  }
  for (const name of legacyFiles) await remove(join(getDotFolder(), 'runtime', name), 'file');
}

const remove = (path: string, kind: string) =>
  rm(path).then(
    () => console.log(`[launchd] removed legacy ${kind}: ${path}`),
    (error) =>
      error.code !== 'ENOENT' && console.warn(`[launchd] failed to remove ${path}:`, error),
  );
