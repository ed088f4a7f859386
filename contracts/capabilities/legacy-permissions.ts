import { capabilityRecords } from './records.ts';

/** Maps the names of capabilities to their ids in the capability registry. */
export const LEGACY_PERMISSION_CAPABILITY_MAP: Readonly<Record<string, string>> =
  Object.fromEntries(
    Object.entries(capabilityRecords).flatMap(([name, { id }]) => (id ? [[name, id]] : [])),
  );

const permissionOfId = new Map(
  Object.entries(LEGACY_PERMISSION_CAPABILITY_MAP).map(([name, id]) => [id, name]),
);

/** A manifest may declare a capability by its name or by its registry id. */
export const toCapabilityName = (declared: string) => permissionOfId.get(declared) ?? declared;

/** Undefined without a list. A manifest translated from version 2 has it under `v2_permissions`. */
export function declaredCapabilities(manifest: Record<string, unknown> = {}): string[] | undefined {
  const lists = [manifest.capabilities, manifest.v2_permissions].filter(Array.isArray);
  return lists.length > 0 ? lists.flat().filter((name) => typeof name === 'string') : undefined;
}
