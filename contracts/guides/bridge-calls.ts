// The members of `kivostrell` that work today, as the bridge's own tables define them.
import type { ActionDefinition, ActionDefinitions } from '../app-bridge/action.ts';
import { BRIDGE_ACTIONS } from '../app-bridge/actions.ts';
import { findActionPolicy } from '../app-bridge/capability-gateway.ts';
import { PAGE_MEMBERS } from '../app-bridge/page-members.ts';

export interface BridgeCall {
  /** Such as "storage.get". */
  member: string;
  argumentFields: readonly string[];
  definition: ActionDefinition;
  /** The app must declare one capability of each list. */
  requirements: (readonly string[])[];
}

export function listBridgeCalls(): BridgeCall[] {
  const definitions: ActionDefinitions = BRIDGE_ACTIONS;
  return Object.entries(PAGE_MEMBERS).flatMap(([member, [action, ...argumentFields]]) => {
    const definition = definitions[action];
    if (!definition) return [];
    const lists = [definition.needs, findActionPolicy(action)?.anyOf];
    return [{ member, argumentFields, definition, requirements: lists.filter((list) => !!list) }];
  });
}

/** A capability that satisfies all of a call's requirements, if one does. */
export function capabilityFor({ requirements }: BridgeCall): string | undefined {
  return requirements[0]?.find((name) => requirements.every((list) => list.includes(name)));
}
