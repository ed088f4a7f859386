import type { CapabilityGrantAuditEntry } from '../ipc/package-transfer.ts';
import type { ResolvedCap } from './registry.ts';

export function toAuditEntry(capability: ResolvedCap): CapabilityGrantAuditEntry {
  const { id: capId, preventBatchGrant = false, confirmRationale, knownByEngine } = capability;
  // An approved review means that the user ticked every sensitive capability.
  if (preventBatchGrant) {
    return { capId, preventBatchGrant, confirmRationale, grantPath: 'user-consent' };
  }
  const grantPath = knownByEngine ? 'manifest-only' : 'manifest-only-unknown';
  return { capId, preventBatchGrant, grantPath };
}
