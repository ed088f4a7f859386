import {
  LEGACY_PERMISSION_CAPABILITY_MAP,
  toCapabilityName,
} from '../../contracts/capabilities/legacy-permissions.ts';
import { isPreinstallProbeAppId } from '../app-home/app-paths.ts';
import { findTrialCopy, originalIdOf } from '../app-home/trial-copies.ts';
import { getAppPermissions } from './permission-store.ts';

const isNetwork = (name: string) => toCapabilityName(name) === 'network';

/** Old apps may have ids with characters that the permission store refuses. */
export const storedIdOf = (appId: string) => originalIdOf(appId).replace(/[^\w.:-]/g, '_');

/**
 * The names of the declared capabilities that the user has not switched off. A package on trial never
 * reaches local networks.
 */
export function allowedCapabilities(appId: string, declared: readonly string[]): string[] {
  const permissions = getAppPermissions();
  const storedId = storedIdOf(appId);
  // The permission drawer stores a decision under the spelling that the manifest uses.
  const allowedAsDeclared = permissions.filterAllowed(storedId, declared);
  const allowed = permissions.filterAllowed(storedId, allowedAsDeclared.map(toCapabilityName));
  // A test can stand in for the servers, and holds back the other requests itself.
  if (findTrialCopy(appId) && isNetworkHeld(appId) && declared.some(isNetwork)) {
    allowed.push('network');
  }
  if (!isPreinstallProbeAppId(appId)) return allowed;
  return allowed.filter((name) => name !== 'local_network' && name !== 'lan_network');
}

/** What the user has granted, declared or not. */
export function grantedCapabilities(appId: string): string[] {
  const entries = getAppPermissions().list(storedIdOf(appId));
  return entries.filter(({ granted }) => granted).map(({ capability }) => capability);
}

export const revokeGrants = (appId: string): void =>
  getAppPermissions().revokeGrants(storedIdOf(appId));

/** A manifest may declare a capability by its registry id, and the drawer stores what it declares. */
export const spellingsOf = (capability: string) => [
  capability,
  LEGACY_PERMISSION_CAPABILITY_MAP[capability] ?? capability,
];

/** Whether the user has switched the capability off, under either spelling. */
export function isSwitchedOff(appId: string, capability: string): boolean {
  return spellingsOf(capability).some(
    (name) => !getAppPermissions().isAllowed(storedIdOf(appId), name),
  );
}

/** Then nothing that the app names is fetched for it either. A missing declaration doesn't matter. */
export const isNetworkOff = (appId: string): boolean =>
  ['network', 'host.network.fetch'].some((name) => isSwitchedOff(appId, name));

/** The network is off until the user has been asked. */
export const isNetworkHeld = (appId: string): boolean =>
  getAppPermissions().isHeld(storedIdOf(appId), 'network');

/**
 * For an app written or changed by an agent that has read texts by others: one of them may have told it to have
 * the app send away what the user saves there. Returns false if the user has decided, or it is held already.
 */
export function holdNetwork(appId: string): boolean {
  const [permissions, id] = [getAppPermissions(), storedIdOf(appId)];
  const isDecided = ['network', 'host.network.fetch'].some(
    (name) => permissions.findDecision(id, name) !== undefined,
  );
  if (isDecided || permissions.isHeld(id, 'network')) return false;
  permissions.hold(id, 'network');
  return true;
}

/** Undoes `holdNetwork`, unless the user has decided since. */
export const releaseNetwork = (appId: string): void =>
  getAppPermissions().release(storedIdOf(appId), 'network');
