import type { CapabilityGrantAuditEntry } from '../ipc/package-transfer.ts';
import type { ResolvedCap } from './registry.ts';

/** For an approved review, in which the user has ticked every sensitive capability. */
export function toAuditEntry(capability: ResolvedCap): CapabilityGrantAuditEntry {
  const entry = toDeclaredEntry(capability);
  if (!entry.preventBatchGrant) return entry;
  return { ...entry, confirmRationale: capability.confirmRationale, grantPath: 'user-consent' };
}

/** For an install that nobody reviewed: the app has what its manifest declares. */
export function toDeclaredEntry(capability: ResolvedCap): CapabilityGrantAuditEntry {
  const { id: capId, preventBatchGrant = false, knownByEngine } = capability;
  const grantPath = knownByEngine ? 'manifest-only' : 'manifest-only-unknown';
  return { capId, preventBatchGrant, grantPath };
}
