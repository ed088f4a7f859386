// Resets or migrates an app's saved run-time state when a new version is installed. The earlier state
// is kept as a backup until the install commits.
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { messageOf } from '../../contracts/message-of.ts';
import { readKivoJson, readNormalizedHandlers } from '../../contracts/package/app-dir-reader.ts';
import type { HandlerLifecycle } from '../../contracts/package/handlers.ts';
import { isOneOf, isRecord, isText } from '../../contracts/records.ts';
import { exists } from '../app-branch/recovery.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { atomicClone, atomicMv } from '../app-home/atomic-mv.ts';
import { getUserDataDir } from '../core/paths.ts';
import { forgetRuntimeState, getRuntimeStateFile } from '../runtime/runtime-state-store.ts';
import { flushTree, removeTree } from './file-tree.ts';
import type { InstallSnapshot, PlacedPackage } from './hooks.ts';
import { findHandlerProblem, runUpgradeHandler } from './upgrade-handler.ts';

type Lifecycle = Pick<HandlerLifecycle, 'upgradePolicy' | 'stateSchemaVersion' | 'onUpgrade'>;

export function readLifecycle(folder: string): Lifecycle {
  return findLifecycle(readNormalizedHandlers(folder), readKivoJson(folder)?.manifest);
}

/** For an installed copy, whose files the agent may have damaged. Those of a package are valid. */
export function readInstalledLifecycle(folder: string): Lifecycle {
  try {
    return readLifecycle(folder);
  } catch {
    return {};
  }
}

/** Takes the contents of `handlers.json`, and the legacy manifest. */
export function findLifecycle(
  handlers: Record<string, unknown> | undefined,
  legacyManifest: Record<string, unknown> | undefined,
): Lifecycle {
  const legacy = legacyManifest?.handlers;
  const section = handlers?.lifecycle ?? (isRecord(legacy) ? legacy.lifecycle : undefined);
  const { upgradePolicy, stateSchemaVersion, onUpgrade } = isRecord(section) ? section : {};
  return {
    ...(isOneOf(['migrate', 'reset', 'block'] as const, upgradePolicy) && { upgradePolicy }),
    ...(typeof stateSchemaVersion === 'number' && { stateSchemaVersion }),
    ...(isText(onUpgrade) && { onUpgrade }),
  };
}

export function getAppStateDir(appId: string): string {
  return join(getUserDataDir(), 'runtime-state', sanitizeAppId(appId));
}

function backupPathsOf(appId: string) {
  const folder = join(getUserDataDir(), 'runtime-state-backups', sanitizeAppId(appId));
  return {
    folder,
    complete: join(folder, 'state'),
    partial: join(folder, 'partial'),
    file: join(folder, 'state.json'),
  };
}

export async function upgradeState(
  pkg: PlacedPackage,
  lifecycle: Lifecycle,
  previous: InstallSnapshot | undefined,
  mayRunScript: boolean,
): Promise<void> {
  if (lifecycle.upgradePolicy === 'reset') await resetState(pkg.app_id);
  if (lifecycle.upgradePolicy === 'migrate') {
    await migrateState(pkg, lifecycle, previous, mayRunScript);
  }
}

async function resetState(appId: string): Promise<void> {
  const [stateDir, { complete, file }] = [getAppStateDir(appId), backupPathsOf(appId)];
  const prefix = `[install] ${appId} lifecycle.upgradePolicy=reset`;
  try {
    await moveStateFile(appId, stateFileOf(appId), file);
    if (!(await exists(stateDir))) return;
    await mkdir(dirname(complete), { recursive: true });
    await atomicMv(stateDir, complete);
    console.log(`${prefix} wiped state dir ${stateDir}`);
  } catch (error) {
    console.warn(`${prefix} failed to wipe ${stateDir}: ${messageOf(error)}`);
  }
}

const stateFileOf = (appId: string) => getRuntimeStateFile(getUserDataDir(), appId);

async function moveStateFile(appId: string, from: string, to: string): Promise<void> {
  if (await exists(from)) {
    await mkdir(dirname(to), { recursive: true });
    await atomicMv(from, to);
  }
  forgetRuntimeState(getUserDataDir(), appId);
}

async function migrateState(
  { app_id: appId, app_version, packageDir }: PlacedPackage,
  { onUpgrade, stateSchemaVersion: next }: Lifecycle,
  previous: InstallSnapshot | undefined,
  mayRunScript: boolean,
): Promise<void> {
  if (!previous?.entry || previous.stateSchemaVersion === next) return;
  if (!onUpgrade) {
    return console.warn(
      `[install] ${appId} stateSchemaVersion ${previous.stateSchemaVersion ?? '?'}→${next ?? '?'} but no lifecycle.onUpgrade handler set — leaving state untouched`,
    );
  }
  const prefix = `[install] ${appId} lifecycle.onUpgrade`;
  const problem = mayRunScript
    ? findHandlerProblem(packageDir, onUpgrade)
    : `refused (the user has not allowed programs): ${onUpgrade}`;
  if (problem) return console.warn(`${prefix} ${problem}`);

  const stateDir = getAppStateDir(appId);
  const modulePath = join(packageDir, onUpgrade);
  await backUpState(appId);
  try {
    const result = await runUpgradeHandler(modulePath, {
      prevVersion: previous.entry.app_version,
      nextVersion: app_version,
      prevSchemaVersion: previous.stateSchemaVersion,
      nextSchemaVersion: next,
      stateDir,
    });
    if (!result) {
      await restoreStateBackup(appId);
      return console.warn(`${prefix} module has no default / onUpgrade export: ${modulePath}`);
    }
    await flushTree(stateDir);
    const reason = result.reason ? ` reason=${result.reason}` : '';
    console.log(`${prefix} ran: migrated=${result.migrated}${reason}`);
  } catch (error) {
    await restoreStateBackup(appId);
    console.warn(`${prefix} threw (state untouched): ${messageOf(error)}`);
  }
}

async function backUpState(appId: string): Promise<void> {
  const [stateDir, { complete, partial }] = [getAppStateDir(appId), backupPathsOf(appId)];
  await mkdir(stateDir, { recursive: true });
  await atomicClone(stateDir, partial);
  await flushTree(partial);
  await atomicMv(partial, complete);
}

export async function restoreStateBackup(appId: string): Promise<void> {
  const [stateDir, { complete }] = [getAppStateDir(appId), backupPathsOf(appId)];
  if (await exists(complete)) {
    await removeTree(stateDir);
    await atomicMv(complete, stateDir);
  }
  await moveStateFile(appId, backupPathsOf(appId).file, stateFileOf(appId));
  await dropStateBackup(appId);
}

export function dropStateBackup(appId: string): Promise<void> {
  return removeTree(backupPathsOf(appId).folder);
}
