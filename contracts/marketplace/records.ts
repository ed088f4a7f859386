// What the marketplace service and the desktop exchange. A family is one app with all its forks, a
// variant is one publisher's line in it, and a release is one version of a variant. All texts and
// icons in these records come from other users: never treat them as markup.
import type { SupportedLocale } from '../locales.ts';
import type { PublishDecision } from '../publish/publish-decision.ts';
import type { MarketCategorySlug, MarketEntryKind } from './categories.ts';

export type { PublishDecision, PublishDecisionRequest } from '../publish/publish-decision.ts';

/** The usual reason why an app cannot be published; pages recognize it and translate it. */
export const NOT_OWN_APP = 'app was made by someone else; change it to publish a branch of it';

/** A user name of the marketplace. */
export const USERNAME_RE = /^[\w-]{2,32}$/;

export const MAX_ARTIFACT_BYTES = 500 * 1024 * 1024;

type Translations = Partial<Record<SupportedLocale, string>>;

export interface MarketFamily {
  family_id: string;
  /** In the publisher's language, like the description. */
  title: string;
  description?: string;
  /** As the package's manifest has them; missing if it has one language only. */
  localized_title?: Translations;
  localized_description?: Translations;
  icon_svg?: string;
  icon_color?: string;
  created_by: string;
  created_by_name?: string;
  /** The variant that started the family. */
  root_variant_id: string;
  dna_id: string;
  entry_kind?: MarketEntryKind;
  category_slug?: MarketCategorySlug;
}

export interface MarketVariant {
  variant_id: string;
  author_id: string;
  author_name?: string;
  created_at: string;
  /** Without one, the root variant is the parent. */
  parent_variant_id?: string | null;
  current_release_id: string | null;
  forked_from_release_id: string | null;
  /** Only an `active` variant is offered for review. */
  status: string;
}

/** A variant's releases arrive newest first. */
export interface MarketRelease {
  release_id: string;
  version: string;
  created_at: string;
  changelog?: string;
  artifact_sha256: string;
  artifact_url?: string;
  artifact_size?: number;
  manifest_app_id: string;
  capability_summary?: string[];
  /** The publisher's screenshot, as a path on the service. */
  preview_image_path?: string;
}

export interface MarketListing {
  family: MarketFamily;
  latest_release?: MarketRelease;
  primary_variant?: MarketVariant;
  variant_count: number;
}

/** The latest release of one of the signed-in publisher's variants, in any review state. */
export interface PublisherReleaseRow {
  release_id: string;
  variant_id: string;
  family_id: string;
  manifest_app_id: string;
  version: string;
  review_status: string;
  review_notes: string;
  created_at: string;
  family_title: string;
}

export interface MarketPublisher {
  publisher_id: string;
  email?: string | null;
  phone_masked?: string;
  display_name: string;
  username: string;
  app_quota?: number;
}

export interface PublishContext {
  dna_id: string | null;
  dna_variant_id: string | null;
  title?: string;
  description?: string;
  icon_svg?: string;
  icon_color?: string;
  author_display_name?: string;
  author_username?: string;
  author_email?: string;
  author_phone_masked?: string;
  entry_kind?: MarketEntryKind;
  category_slug?: MarketCategorySlug;
  classification_confidence?: number;
  classification_reason?: string;
  /** A PNG, JPEG or WebP image. */
  preview_image_data_url?: string;
}

export interface CreateReleaseRequest {
  /** As the service answered it. */
  decision: PublishDecision;
  expected_previous_release_id: string | null;
  version: string;
  manifest_app_id: string;
  artifact_sha256: string;
  artifact_size: number;
  changelog: string;
  capability_summary: string[];
  publish_context?: PublishContext;
}

export interface MarketplaceInstallRequest {
  family_id: string;
  variant_id: string;
  release_id: string;
  artifact_sha256: string;
  version: string;
  manifest_app_id: string;
}

export interface BranchReviewRequest extends MarketplaceInstallRequest {
  app_id: string;
  base_release_id?: string | null;
}

export interface InstalledMarketplaceLineage {
  familyId: string;
  variantId: string;
  releaseId: string;
}

export interface MarketplaceUpdateSubscription {
  app_id: string;
  version: string;
  family_id: string;
  variant_id: string;
  release_id: string;
}

export const MARKETPLACE_INSTALL_PROGRESS_EVENT = 'marketplace:install-progress';

export interface MarketplaceInstallProgress {
  release_id: string;
  phase: 'download' | 'install' | 'done' | 'error';
  /** Null while the size of the download is unknown. */
  percent: number | null;
  message: string;
  downloaded_bytes?: number;
  total_bytes?: number;
  speed_bps?: number;
}

/** The family and the variant that a release made from this decision belongs to. */
export function targetOfDecision(decision: PublishDecision) {
  return {
    family_id: 'family_id' in decision ? decision.family_id : decision.proposed_family_id,
    variant_id: 'variant_id' in decision ? decision.variant_id : decision.proposed_variant_id,
  };
}
