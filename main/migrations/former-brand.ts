// Copies the folders of the former brand, which stay as they are, and rebrands the copied apps.
import { existsSync } from 'node:fs';
import { mkdir, rename } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { brandRename } from '../../contracts/brand-rename.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { getAppContainerDir, listAppIds } from '../app-home/app-paths.ts';
import { rebrandContainer } from '../app-home/rebrand-app-dir.ts';
import { isDiskFull } from '../core/disk-full.ts';
import { getDotFolder, getUserDataDir, WEB_PROFILE_FOLDER } from '../core/paths.ts';
import { getPersistentAppDbPath } from '../host-services/app-databases.ts';
import { getSecretRoot } from '../secrets/app-secret-store.ts';
import { BRAND_MARKER, getBrandMarkerPath, getFormerUserDataDir } from './brand-marker.ts';
import { type CopyRules, copyMissing } from './copy-missing.ts';

/** The browser's caches and lock files. */
const SKIP_NAMES = new Set([
  ...['Crashpad', 'GPUCache', 'Code Cache', 'DawnCache', 'DawnGraphiteCache', 'GrShaderCache'],
  ...['ShaderCache', 'blob_storage', 'Dictionaries', 'component_crx_cache', 'DevToolsActivePort'],
  ...['SingletonLock', 'SingletonCookie', 'SingletonSocket', 'Cookies-journal', 'LOG', 'LOG.old'],
  BRAND_MARKER,
]);

/** Throws on a full disk and leaves no marker, so that the next start continues. */
export async function migrateQuarnstrellUserData() {
  const errors: string[] = [];
  // The marker has this name while the apps are rebranded: copying again would bring back the
  // files and containers that have been renamed.
  const copiedMarker = `${getBrandMarkerPath()}.copied`;
  let files = 0;
  if (!existsSync(copiedMarker)) {
    files = await copyFormerFolders({ skips: ({ name }) => SKIP_NAMES.has(name), errors });
    const marker = { from: getFormerUserDataDir(), at: Date.now(), files };
    await atomicWrite(copiedMarker, JSON.stringify(marker, null, 2));
  }
  const idRenames = await migrateInstalledApps(errors);
  await rename(copiedMarker, getBrandMarkerPath());
  return { files, idRenames, errors };
}

async function copyFormerFolders(rules: CopyRules): Promise<number> {
  const [former, current] = [getFormerUserDataDir(), getUserDataDir()];
  const folders = [
    // First, in case space runs out: once the browser has made a profile, the old one cannot follow.
    [join(former, WEB_PROFILE_FOLDER), join(current, WEB_PROFILE_FOLDER)],
    [former, current],
    [join(homedir(), '.quarnstrell'), getDotFolder()],
    [join(homedir(), '.quarnvelk'), getDotFolder()],
  ] as const;
  let files = 0;
  for (const [source, target] of folders) {
    try {
      if (existsSync(source)) files += await copyMissing(source, target, rules);
    } catch (error) {
      if (isDiskFull(error)) throw error;
      rules.errors.push(`copy ${source}: ${messageOf(error)}`);
    }
  }
  return files;
}

/** Returns the renamed ids, each as a pair of old and new. */
async function migrateInstalledApps(errors: string[]): Promise<[string, string][]> {
  const idRenames: [string, string][] = [];
  for (const appId of await listAppIds()) {
    try {
      errors.push(...(await rebrandContainer(getAppContainerDir(appId))));
      const newId = brandRename(appId);
      if (existsSync(getAppContainerDir(newId))) continue;
      await moveAppData(appId, newId);
      await rename(getAppContainerDir(appId), getAppContainerDir(newId));
      idRenames.push([appId, newId]);
    } catch (error) {
      if (isDiskFull(error)) throw error;
      errors.push(`${appId}: ${messageOf(error)}`);
    }
  }
  return idRenames;
}

/** An app's database, files and secrets lie outside its container, under its id. */
async function moveAppData(oldId: string, newId: string): Promise<void> {
  const [oldDatabase, newDatabase] = [getPersistentAppDbPath(oldId), getPersistentAppDbPath(newId)];
  const secrets = (owner: string) => join(getSecretRoot(), owner);
  const moves = [
    [appFilesDir(oldId), appFilesDir(newId)],
    [secrets(oldId), secrets(newId)],
    // The owner's name if the id has no dot.
    [secrets(`app@${oldId}`), secrets(`app@${newId}`)],
  ] as [string, string][];
  if (!existsSync(newDatabase)) {
    for (const suffix of ['-wal', '-shm', '']) {
      moves.push([oldDatabase + suffix, newDatabase + suffix]);
    }
  }
  for (const [from, to] of moves) {
    if (!existsSync(from) || existsSync(to)) continue;
    await mkdir(dirname(to), { recursive: true });
    await rename(from, to);
  }
}
