import { readdirSync } from 'node:fs';
import {
  declaredCapabilities,
  toCapabilityName,
} from '../../contracts/capabilities/legacy-permissions.ts';
import { waitsForAnswer } from '../../contracts/capabilities/registry.ts';
import { storedIdOf } from '../app-access/allowed-capabilities.ts';
import { RUNS_PROGRAMS, storeAnswer } from '../app-access/answers.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { type findLifecycle, readInstalledLifecycle } from '../install/lifecycle-state.ts';
import { serverEntryNames } from '../mcp-proxy/tool-declarations.ts';

/** What the app in a folder gets, installed or not. */
export const capabilitiesIn = (folder: string) =>
  requestedCapabilities(
    readServedManifest(folder),
    readdirSync(folder),
    readInstalledLifecycle(folder),
  );

/**
 * Answers for the user where nobody has to ask: for apps that ship with the program, and for those that
 * an earlier version has installed.
 */
export function allowDeclaredRights(appId: string, folder: string): void {
  for (const right of capabilitiesIn(folder)) {
    // Every version has asked before it started a daemon.
    const isAsked = toCapabilityName(right) === 'host.process.daemon';
    const isDecided = getAppPermissions()
      .list(storedIdOf(appId))
      .some(({ capability }) => toCapabilityName(capability) === toCapabilityName(right));
    if (!isAsked && !isDecided && waitsForAnswer(right)) {
      storeAnswer(appId, right, true, folder);
    }
  }
}

/**
 * What a package gets once it is installed. Two scripts need no declaration, but run with the user's
 * rights: a server as soon as the app's page calls a tool, and a migration during an update.
 */
export function requestedCapabilities(
  manifest: Record<string, unknown> | undefined,
  paths: readonly unknown[],
  { upgradePolicy, onUpgrade }: ReturnType<typeof findLifecycle>,
): string[] {
  const declared = declaredCapabilities(manifest) ?? [];
  // Some file systems ignore the case.
  const hasServer = paths.some((path) => serverEntryNames.includes(`${path}`.toLowerCase()));
  const hasMigration = upgradePolicy === 'migrate' && onUpgrade !== undefined;
  const isDeclared = declared.some((name) => toCapabilityName(name) === RUNS_PROGRAMS);
  return (hasServer || hasMigration) && !isDeclared ? [...declared, RUNS_PROGRAMS] : declared;
}
