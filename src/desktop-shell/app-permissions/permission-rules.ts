// Which permissions an app's manifest declares, and how each is presented.
import { declaredCapabilities } from '../../../contracts/capabilities/legacy-permissions.ts';
import { resolveCapability, waitsForAnswer } from '../../../contracts/capabilities/registry.ts';
import { canBeSwitchedOff } from '../../../contracts/capabilities/user-decisions.ts';
import type {
  AppPermissionEntry,
  DeclaredAppPermission,
} from '../../../contracts/ipc/app-permissions.ts';
import { isRecord } from '../../../contracts/records.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import { permissionLabels } from '../../texts/app-permissions.ts';
import { labelOf } from '../../texts/label-of.ts';

export const APP_AGENT_CHAT_PERMISSION = 'app_agent_chat';

const agentOf = ({ agent }: KivoAppManifest) => (isRecord(agent) ? agent : {});

const defaultAppAgentChatAllowed = (manifest: KivoAppManifest) =>
  Boolean(agentOf(manifest).enabled) && agentOf(manifest).visible !== false;

/** Every row has a switch, so capabilities whose switch would do nothing are left out. */
const isShown = (capability: string) =>
  capability === APP_AGENT_CHAT_PERMISSION || canBeSwitchedOff(capability);

/** An unknown name stands for itself. */
export const titleOf = (permission: string, locale: Locale): string =>
  Object.hasOwn(permissionLabels, permission)
    ? labelOf(permissionLabels, permission, locale)
    : resolveCapability(permission, locale).title;

export function declaredPermissions(manifest: KivoAppManifest): DeclaredAppPermission[] {
  const capabilities = [...new Set(declaredCapabilities(manifest))];
  return [
    { capability: APP_AGENT_CHAT_PERMISSION, defaultGranted: defaultAppAgentChatAllowed(manifest) },
    ...capabilities.filter(isShown),
  ];
}

export type PermissionRow = ReturnType<typeof permissionRows>[number];

/** `tier` and `origin` are keys of the drawer's texts. */
export function permissionRows(entries: readonly AppPermissionEntry[], manifest: KivoAppManifest) {
  return entries
    .filter(({ capability }) => isShown(capability))
    .map(({ capability, granted, source }) => {
      const isAgentChat = capability === APP_AGENT_CHAT_PERMISSION;
      const lacksAgent = isAgentChat && !agentOf(manifest).enabled;
      const byDefault = waitsForAnswer(capability) ? 'asksFirst' : 'defaultOn';
      const decision = source === 'stored' ? 'manual' : granted ? byDefault : 'defaultOff';
      return {
        capability,
        isGranted: granted && !lacksAgent,
        tier: isAgentChat ? 'platformWindow' : resolveCapability(capability).tier,
        origin: lacksAgent ? 'noAgent' : decision,
      } as const;
    });
}
