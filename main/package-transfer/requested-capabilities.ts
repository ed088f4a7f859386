import {
  declaredCapabilities,
  toCapabilityName,
} from '../../contracts/capabilities/legacy-permissions.ts';
import { serverEntryNames } from '../mcp-proxy/tool-declarations.ts';

const runsPrograms = 'host.process.spawn';

/**
 * What a package gets once it is installed. A server script needs no declaration, and runs with the
 * user's rights as soon as the app's page calls a tool.
 */
export function requestedCapabilities(
  manifest: Record<string, unknown> | undefined,
  paths: readonly unknown[],
): string[] {
  const declared = declaredCapabilities(manifest) ?? [];
  // Some file systems ignore the case.
  const hasServer = paths.some((path) => serverEntryNames.includes(`${path}`.toLowerCase()));
  const isDeclared = declared.some((name) => toCapabilityName(name) === runsPrograms);
  return hasServer && !isDeclared ? [...declared, runsPrograms] : declared;
}
