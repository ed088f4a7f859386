// A family holds all versions and forks of one app, a variant is one publisher's line in it, and a
// release is one published version of a variant.

export interface PublishDecisionRequest {
  /** The app's lineage, which identifies its family. */
  dna_id: string | null;
  dna_variant_id: string | null;
  forked_from?: { family_id: string; variant_id: string; release_id?: string };
  manifest_app_id: string;
  proposed_version: string;
  proposed_artifact_sha256: string;
}

export interface PublishDecisionContext {
  existing_family?: { family_id: string } | null;
  existing_variant?: {
    variant_id: string;
    author_id: string;
    current_release_id?: string | null;
  } | null;
  latest_release?: { release_id: string; version: string } | null;
  /** The publishing user. */
  current_user_id: string;
  proposeNewIds: () => { family_id?: string; variant_id?: string };
}

export type PublishDecision =
  | {
      kind: 'create_family';
      reason: 'no_existing_family_for_dna_id';
      proposed_family_id: string;
      proposed_variant_id: string;
      version: string;
    }
  | {
      kind: 'create_variant';
      reason:
        | 'forked_from_other_variant'
        | 'no_existing_variant_for_dna_variant_id'
        | 'variant_not_owned_by_author';
      family_id: string;
      proposed_variant_id: string;
      parent_variant_id: string | null;
      forked_from_release_id: string | null;
      version: string;
    }
  | {
      kind: 'create_release';
      reason: 'same_variant_owned_by_author';
      family_id: string;
      variant_id: string;
      previous_release_id: string | null;
      previous_version: string | null;
      version: string;
    };

export function decidePublishAction(
  request: PublishDecisionRequest,
  context: PublishDecisionContext,
): PublishDecision {
  const { existing_family: family, existing_variant: variant, latest_release: latest } = context;
  const version = request.proposed_version;
  if (!request.dna_id || !family) {
    const fresh = context.proposeNewIds();
    return {
      kind: 'create_family',
      reason: 'no_existing_family_for_dna_id',
      proposed_family_id: fresh.family_id ?? '',
      proposed_variant_id: fresh.variant_id ?? '',
      version,
    };
  }
  const { family_id } = family;
  if (variant?.author_id === context.current_user_id) {
    return {
      kind: 'create_release',
      reason: 'same_variant_owned_by_author',
      family_id,
      variant_id: variant.variant_id,
      previous_release_id: latest?.release_id ?? null,
      previous_version: latest?.version ?? null,
      version,
    };
  }
  return {
    kind: 'create_variant',
    ...describeParent(request, variant),
    family_id,
    proposed_variant_id: context.proposeNewIds().variant_id ?? '',
    version,
  };
}

function describeParent(
  { forked_from: origin }: PublishDecisionRequest,
  variant: PublishDecisionContext['existing_variant'],
) {
  if (variant) {
    return {
      reason: 'variant_not_owned_by_author',
      parent_variant_id: variant.variant_id,
      forked_from_release_id: variant.current_release_id ?? null,
    } as const;
  }
  return {
    reason: origin ? 'forked_from_other_variant' : 'no_existing_variant_for_dna_variant_id',
    parent_variant_id: origin?.variant_id ?? null,
    forked_from_release_id: origin?.release_id ?? null,
  } as const;
}
