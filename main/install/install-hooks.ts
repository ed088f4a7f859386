// The standard hooks: they make an installed app known to the rest of the program.
import { existsSync } from 'node:fs';
import type { StagedPackage } from '../../contracts/install/records.ts';
import { readNormalizedHandlers } from '../../contracts/package/app-dir-reader.ts';
import { findAnswer, RUNS_PROGRAMS } from '../app-access/answers.ts';
import { checkOrPromptWcvPermission } from '../app-access/consent.ts';
import { hashComparableAppFiles } from '../app-branch/hash.ts';
import { readAppRevFast, resolveAppDir } from '../app-home/app-paths.ts';
import { listInstalledVersions } from '../app-index/index-database.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import { getMainWindow } from '../core/main-window.ts';
import { getLogFacade } from '../logs/services.ts';
import { readDeclaredJobs, syncAppJobs } from '../runtime/app-jobs.ts';
import { getRuntimeJobScheduler } from '../runtime/services.ts';
import { declareAppMcp } from './app-mcp.ts';
import { attempt } from './failure.ts';
import type { InstallHooks, InstallSnapshot, PlacedPackage } from './hooks.ts';
import {
  dropStateBackup,
  readInstalledLifecycle,
  readLifecycle,
  upgradeState,
} from './lifecycle-state.ts';
import { registerApp, restoreSnapshot } from './registration.ts';

/** Whether the user lets the app run programs, of which the script that migrates its state is one. */
export const mayRunScripts = (appId: string) => findAnswer(appId, RUNS_PROGRAMS) === true;

export function buildInstallHooks(isAllowed = mayRunScripts): InstallHooks {
  return {
    listInstalled: listInstalledVersions,
    async confirmPackage({ pkg }) {
      if (migratesState(pkg) && !isAllowed(pkg.app_id)) {
        await attempt('asking about the migration script', () =>
          checkOrPromptWcvPermission(getMainWindow(), pkg.app_id, RUNS_PROGRAMS),
        );
      }
      return true;
    },
    beforePlacement,
    onInstalled: (pkg, snapshot) => onInstalled(pkg, snapshot, isAllowed),
    async onCommitted(pkg, snapshot) {
      await dropStateBackup(pkg.app_id);
      await logInstall(pkg, snapshot);
    },
    async onRolledBack(appId, error, { snapshot }) {
      console.warn(`[install] rollback for ${appId ?? '<unknown>'}:`, error);
      if (appId && snapshot) await restoreSnapshot(appId, snapshot);
    },
  };
}

/** Whether the package's script would run, on the state of either installed copy. */
function migratesState({ app_id: appId, stagingDir }: StagedPackage): boolean {
  const { upgradePolicy, onUpgrade, stateSchemaVersion } = readLifecycle(stagingDir);
  if (upgradePolicy !== 'migrate' || !onUpgrade || !getShadowEntry(appId)) return false;
  return (['branch', 'main'] as const).some((mode) => {
    const folder = resolveAppDir(appId, mode);
    const installed = existsSync(folder) && readInstalledLifecycle(folder);
    return installed && installed.stateSchemaVersion !== stateSchemaVersion;
  });
}

async function beforePlacement(
  { app_id: appId, stagingDir }: StagedPackage,
  previousDir?: string,
): Promise<InstallSnapshot> {
  const scheduler = getRuntimeJobScheduler();
  scheduler.assertUpgradeAllowed(appId, readLifecycle(stagingDir).upgradePolicy);
  await declareAppMcp(stagingDir, appId);
  // A crash right after an earlier commit leaves its backup, which a rollback must not restore.
  await dropStateBackup(appId);

  let stateSchemaVersion: number | undefined;
  await attempt(`reading the installed lifecycle of ${appId}`, () => {
    if (previousDir) stateSchemaVersion = readLifecycle(previousDir).stateSchemaVersion;
  });
  return {
    entry: getShadowEntry(appId),
    jobs: scheduler.list(appId),
    stateSchemaVersion,
    contentHash: previousDir && (await hashComparableAppFiles(previousDir)),
  };
}

/** Announces the app last: whoever reloads it then finds its state and jobs up to date. */
async function onInstalled(
  pkg: PlacedPackage,
  snapshot: InstallSnapshot | undefined,
  isAllowed: typeof mayRunScripts,
): Promise<void> {
  const { app_id: appId, packageDir } = pkg;
  const { jobs, skipped } = readDeclaredJobs(appId, readNormalizedHandlers(packageDir));
  if (skipped.length > 0) {
    console.log(`[install] ${appId} wake triggers skipped (not yet wired): ${skipped.join(', ')}`);
  }
  const lifecycle = readLifecycle(packageDir);
  await attempt(`state upgrade of ${appId}`, () =>
    upgradeState(pkg, lifecycle, snapshot, isAllowed(appId)),
  );

  const scheduler = getRuntimeJobScheduler();
  scheduler.applyUpgradePolicy(appId, lifecycle.upgradePolicy);
  syncAppJobs(scheduler, appId, jobs);
  registerApp({
    app_id: appId,
    app_version: pkg.app_version,
    name: pkg.name,
    description: pkg.description,
    runtime_version: pkg.runtime_version,
    registry_rev: pkg.registry_rev,
    process_state: 'not_spawned',
    install_dir: pkg.installDir,
    tools: pkg.capabilities,
  });
}

/** The app's install and update times come from these events. */
async function logInstall(pkg: PlacedPackage, previous?: InstallSnapshot): Promise<void> {
  const { app_id: appId, app_version } = pkg;
  const version = readAppRevFast(appId);
  const log = getLogFacade();
  if (!previous?.contentHash) {
    log.lifecycle(appId, { event_type: 'installed', version, installer: 'user' });
    return;
  }
  log.lifecycle(appId, {
    event_type: 'updated',
    version,
    delta: `${previous.entry?.app_version ?? '?'} → ${app_version}`,
    previousHash: previous.contentHash,
    newHash: (await hashComparableAppFiles(pkg.packageDir)) ?? '',
  });
}
