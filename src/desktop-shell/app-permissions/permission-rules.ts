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

/**
 * Every row has a switch, so capabilities whose switch would do nothing are left out. An app with
 * agent declarations of its own has no use for the legacy way to call the AI.
 */
function isHidden(capability: string, manifest: KivoAppManifest): boolean {
  if (capability === APP_AGENT_CHAT_PERMISSION) return false;
  if (!canBeSwitchedOff(capability)) return true;
  const { skill, agent_ui } = manifest;
  const hasAgentAuthoringMetadata =
    agentOf(manifest).enabled || (typeof skill === 'string' && skill.trim()) || agent_ui;
  return capability === 'kivoagent_invoke' && Boolean(hasAgentAuthoringMetadata);
}

/** An unknown name stands for itself. */
export const titleOf = (permission: string, locale: Locale): string =>
  Object.hasOwn(permissionLabels, permission)
    ? labelOf(permissionLabels, permission, locale)
    : resolveCapability(permission, locale).title;

export function declaredPermissions(manifest: KivoAppManifest): DeclaredAppPermission[] {
  const capabilities = [...new Set(declaredCapabilities(manifest))];
  return [
    { capability: APP_AGENT_CHAT_PERMISSION, defaultGranted: defaultAppAgentChatAllowed(manifest) },
    ...capabilities.filter((capability) => !isHidden(capability, manifest)),
  ];
}

export type PermissionRow = ReturnType<typeof permissionRows>[number];

/** `tier` and `origin` are keys of the drawer's texts. */
export function permissionRows(entries: readonly AppPermissionEntry[], manifest: KivoAppManifest) {
  return entries
    .filter(({ capability }) => !isHidden(capability, manifest))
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
