import { ownValue } from '../records.ts';

/** What the user decided, by app id and capability id. */
type CapabilityGrants = Readonly<Record<string, Record<string, { allowed: boolean }>>>;

export function resolveCapabilityGrantState(
  grants: CapabilityGrants,
  appId: string,
  capability: string,
): 'granted' | 'denied' | 'prompt' {
  const grant = ownValue(ownValue(grants, appId) ?? {}, capability);
  if (!grant) return 'prompt';
  return grant.allowed === true ? 'granted' : 'denied';
}
