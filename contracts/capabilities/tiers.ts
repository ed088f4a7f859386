import { ownValue } from '../records.ts';
import { type CapabilityTier, capabilityRecords } from './records.ts';

export type { CapabilityTier, KivoCapability } from './records.ts';

/** All known capabilities. */
export const CAPABILITY_TIERS: Readonly<Record<string, CapabilityTier>> = Object.fromEntries(
  Object.entries(capabilityRecords).map(([name, { tier }]) => [name, tier]),
);

export const getCapabilityTier = (capability: string): CapabilityTier | undefined =>
  ownValue(CAPABILITY_TIERS, capability);
