// The two requests that publish a package: the service decides where it goes, then takes the release.
import type { PreparedPackage } from '../ipc/marketplace.ts';
import type {
  CreateReleaseRequest,
  PublishContext,
  PublishDecision,
  PublishDecisionRequest,
} from './records.ts';

export interface ReleaseDetails {
  changelog: string;
  capabilities: string[];
  context: Omit<PublishContext, 'dna_id' | 'dna_variant_id'>;
}

export function buildDecisionRequest(
  appId: string,
  packed: PreparedPackage,
): PublishDecisionRequest {
  return {
    dna_id: packed.dna_id,
    dna_variant_id: packed.dna_variant_id,
    forked_from: packed.forked_from,
    manifest_app_id: appId,
    proposed_version: packed.version,
    proposed_artifact_sha256: packed.sha256,
  };
}

export function buildReleaseRequest(
  appId: string,
  packed: PreparedPackage,
  decision: PublishDecision,
  { changelog, capabilities, context }: ReleaseDetails,
): CreateReleaseRequest {
  return {
    decision,
    expected_previous_release_id:
      decision.kind === 'create_release' ? decision.previous_release_id : null,
    version: packed.version,
    manifest_app_id: appId,
    artifact_sha256: packed.sha256,
    artifact_size: packed.size,
    changelog,
    capability_summary: capabilities,
    publish_context: { dna_id: packed.dna_id, dna_variant_id: packed.dna_variant_id, ...context },
  };
}
