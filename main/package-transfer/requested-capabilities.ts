import {
  declaredCapabilities,
  toCapabilityName,
} from '../../contracts/capabilities/legacy-permissions.ts';
import type { findLifecycle } from '../install/lifecycle-state.ts';
import { serverEntryNames } from '../mcp-proxy/tool-declarations.ts';

const runsPrograms = 'host.process.spawn';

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
  const isDeclared = declared.some((name) => toCapabilityName(name) === runsPrograms);
  return (hasServer || hasMigration) && !isDeclared ? [...declared, runsPrograms] : declared;
}
