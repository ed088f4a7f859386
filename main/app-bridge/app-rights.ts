// What an app may do: what its manifest declares, minus what the user has switched off.
import type { ActionDefinition } from '../../contracts/app-bridge/action.ts';
import {
  capabilityGateway,
  capabilityRequired,
  findActionPolicy,
} from '../../contracts/app-bridge/capability-gateway.ts';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { waitsForAnswer } from '../../contracts/capabilities/registry.ts';
import { TRIAL_REFUSAL } from '../../contracts/review/trial-errors.ts';
import {
  allowedCapabilities,
  grantedCapabilities,
  isSwitchedOff,
} from '../app-access/allowed-capabilities.ts';
import {
  type AppManifest,
  readServedManifest,
  resolveServedFolder,
} from '../app-content/served-folder.ts';
import { isPreinstallProbeAppId } from '../app-home/app-paths.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';

/** What an app gets if its manifest has no list at all. */
const defaultCapabilities = ['timer', 'storage', 'notification'];

/** Returns the app's allowed capabilities, or throws if they don't cover the action. */
export function authorize(appId: string, action: string, definition: ActionDefinition): string[] {
  const deny = (message: string) => new BridgeError('PERMISSION_DENIED', message);
  const isOnTrial = isPreinstallProbeAppId(appId);
  if (isOnTrial && !definition.isAllowedBeforeInstall) {
    throw deny(`${action} ${TRIAL_REFUSAL}`);
  }

  const manifest = findManifest(appId);
  const declared = declaredCapabilities(manifest);
  const { needs, allowsLegacy } = definition;
  // An app from before capabilities existed needs no declaration, but the user's decisions hold.
  const isLegacy = !declared && isLegacyManifest(manifest);
  const undeclared = isLegacy ? grantedCapabilities(appId) : [];
  const capabilities = allowedCapabilities(
    appId,
    declared ?? [...defaultCapabilities, ...undeclared],
  );
  const asked = [...(findActionPolicy(action)?.anyOf ?? []), ...(needs ?? [])];
  const legacyMode = isLegacy && !asked.some((name) => isSwitchedOff(appId, name));

  // Some actions have a capability of their own: what else opens them doesn't outweigh its switch.
  if (asked.includes(action) && isSwitchedOff(appId, action))
    throw deny(capabilityRequired([action]));
  const { reason } = capabilityGateway.check({ action, capabilities, legacyMode });
  if (reason) throw deny(reason);
  const isCovered = !needs || needs.some((name) => capabilities.includes(name));
  if (!isCovered && !(legacyMode && allowsLegacy)) throw deny(capabilityRequired(needs));
  return capabilities;
}

/**
 * The right that lets the app take an action, if the user has to agree to it first. Any other right that
 * opens the same action makes the question needless. An app from before capabilities existed holds none,
 * and no import dialog has named one: it is asked about the least that the action takes.
 */
export function findRightToConfirm(
  action: string,
  { needs, needsNoAnswer }: ActionDefinition,
  capabilities: readonly string[],
): string | undefined {
  if (needsNoAnswer) return undefined;
  for (const rule of [findActionPolicy(action)?.anyOf ?? [], needs ?? []]) {
    const held = rule.filter((name) => capabilities.includes(name));
    const mustAsk = held.length > 0 ? held.every(waitsForAnswer) : rule.some(waitsForAnswer);
    if (mustAsk) return held.includes(action) ? action : (held[0] ?? rule[0]);
  }
  return undefined;
}

/** The manifest of the app's view; without a view, the one on disk. */
export function findManifest(appId: string): AppManifest | undefined {
  const manager = getAppViewManager();
  // The manager remembers the manifest of a closed view, which an update may have replaced.
  const loaded = manager?.getViewEntry(appId) && manager.getManifest(appId);
  return loaded ?? readServedManifest(resolveServedFolder(appId));
}

function isLegacyManifest(manifest: AppManifest | undefined): boolean {
  return !!manifest && manifest.schema_version !== 2 && !manifest.translated_from_schema_version;
}
