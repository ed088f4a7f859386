// The marketplace client: configuration, listings, installing, publishing and the publisher's login.
// The bearer token never leaves the main process through these channels.
import type { InstallErrorCode } from '../install/records.ts';
import type {
  BranchReviewRequest,
  CreateReleaseRequest,
  InstalledMarketplaceLineage,
  MarketFamily,
  MarketListing,
  MarketPublisher,
  MarketplaceInstallProgress,
  MarketplaceInstallRequest,
  MarketplaceUpdateSubscription,
  MarketRelease,
  MarketVariant,
  PublishDecision,
  PublishDecisionRequest,
  PublisherReleaseRow,
} from '../marketplace/records.ts';
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

export interface MarketplaceConfigSnapshot {
  /** Empty when no service is set. */
  base_url: string;
  /** A token is stored; the service may still refuse it. */
  authenticated: boolean;
  user_display_name: string;
  username: string;
  email: string;
  phone_masked: string;
  device_id: string;
}

/** An empty `bearer_token` signs out, and an empty `base_url` restores the default. */
export type MarketplaceConfigPatch = Partial<
  Record<
    'base_url' | 'bearer_token' | 'user_display_name' | 'username' | 'email' | 'phone_masked',
    string
  >
>;

export interface ServiceFailure extends Failure {
  code?: string;
  /** The HTTP status, or 0 when no response arrived. */
  status?: number;
}

export type UploadErrorCode = 'sign_expired' | 'oss_unavailable' | 'upload_failed';

export interface PublishRecord {
  version: string;
  published_at: string;
  content_hash?: string;
}

/** An app's stable copy, packed for publishing, and what the service must know of its lineage. */
export interface PreparedPackage {
  sha256: string;
  /** In bytes. */
  size: number;
  /** The version in the packed manifest. */
  version: string;
  dna_id: string | null;
  dna_variant_id: string | null;
  forked_from?: PublishDecisionRequest['forked_from'];
}

export interface BranchReview {
  app_id: string;
  variant_id: string;
  release_id: string;
  incoming_key: string;
  incoming_dir: string;
  branch_dir: string;
  main_dir: string;
  preview_html: string;
  preview_manifest: Record<string, unknown> | null;
}

export interface MarketplaceUpgradeNotice {
  current_version: string;
  message?: string;
  /** Always an HTTP or HTTPS address. */
  upgrade_url?: string;
}

type Reply<Fields = unknown> = ({ ok: true } & Fields) | Failure;
type LoginReply<Fields = unknown> = ({ ok: true } & Fields) | ServiceFailure;

export interface MarketplaceCalls {
  'marketplace:get-config': () => Reply<MarketplaceConfigSnapshot>;
  /** A base address on another origin signs the publisher out. */
  'marketplace:set-config': (patch: MarketplaceConfigPatch) => Reply;
  /** The shell calls this once it listens for the upgrade notices. Only the first call checks. */
  'marketplace:check-compatibility': () => { ok: true };

  'marketplace:list-families': () => Reply<{ items: MarketListing[] }>;
  'marketplace:publisher-releases': () => Reply<{ releases: PublisherReleaseRow[] }>;
  'marketplace:get-family': (
    familyId: string,
  ) => Reply<{ family: MarketFamily; variants: MarketVariant[] }>;
  'marketplace:get-variant-releases': (
    variantId: string,
  ) => Reply<{ variant: MarketVariant; releases: MarketRelease[] }>;
  'marketplace:get-release': (releaseId: string) => Reply<{ release: MarketRelease }>;
  'marketplace:remove-family': (familyId: string) => Reply;

  /** Reports its progress to the calling frame. */
  'marketplace:install': (
    request: MarketplaceInstallRequest,
  ) => { ok: true; app_id: string } | (Failure & { errorCode?: InstallErrorCode });
  /** Reports its progress to the calling frame. */
  'marketplace:prepare-branch-review': (request: BranchReviewRequest) => Reply<BranchReview>;
  'marketplace:update-subscription': (subscription: MarketplaceUpdateSubscription) => Reply;
  'marketplace:get-installed-lineage': (
    appId: string,
  ) => Reply<{ lineage: InstalledMarketplaceLineage | null }>;

  /** Only the user's own apps, and those that they have changed, can be published. */
  'marketplace:can-publish': (appId: string) => {
    ok: boolean;
    can_publish: boolean;
    reason?: string;
  };
  'marketplace:app-mtime': (appId: string) => { ok: true; mtime: number } | { ok: false };
  'marketplace:read-icon': (appId: string) => Reply<{ icon_svg: string; icon_color: string }>;
  'marketplace:generate-changelog': (
    appId: string,
    context: { hasDna: boolean; currentVersion: string },
  ) => { ok: boolean; changelog: string; error?: string };
  'marketplace:has-unpublished-changes': (appId: string) => { changed: boolean };
  'marketplace:get-publish-records': () => Record<string, PublishRecord>;
  'marketplace:save-publish-record': (
    appId: string,
    version: string,
    contentHash?: string,
  ) => Reply;
  'marketplace:delete-publish-record': (appId: string) => Reply;

  /** Without a version, the package keeps the manifest's. */
  'marketplace:prepare-package': (
    appId: string,
    options?: { version?: string },
  ) => Reply<PreparedPackage>;
  'marketplace:publish:decide': (
    request: PublishDecisionRequest,
  ) => Reply<{ decision: PublishDecision }>;
  'marketplace:publish:create-release': (payload: {
    request: CreateReleaseRequest;
    /** Left out for the package that was prepared last: megabytes would freeze the shell. */
    artifact_bytes?: Uint8Array;
  }) => { ok: true; release: MarketRelease } | (Failure & { errorCode?: UploadErrorCode });

  'marketplace:auth:send-code': (email: string) => Reply;
  'marketplace:auth:verify': (
    email: string,
    code: string,
    username?: string,
  ) => Reply<{ publisher?: MarketPublisher }>;
  'marketplace:auth:bind-email-send-code': (email: string) => LoginReply;
  'marketplace:auth:bind-email-verify': (
    email: string,
    code: string,
  ) => LoginReply<{ merged: boolean; publisher?: MarketPublisher }>;
  /** An unreachable service counts as one that asks for no captcha. */
  'marketplace:auth:captcha': () => {
    ok: true;
    enabled: boolean;
    captchaId?: string;
    image?: string;
  };
  'marketplace:auth:send-sms': (
    phone: string,
    captchaId?: string,
    captchaCode?: string,
  ) => LoginReply;
  'marketplace:auth:verify-sms': (
    phone: string,
    code: string,
    username?: string,
  ) => LoginReply<{ is_new: boolean; publisher?: MarketPublisher }>;
  'marketplace:auth:binding-status': () => {
    ok: boolean;
    bound: boolean;
    email?: string;
    can_rebind?: boolean;
  };
  'marketplace:auth:check-username': (username: string) => {
    ok: boolean;
    available?: boolean;
    reason?: string;
    error?: string;
  };
}

export interface MarketplacePushes {
  'marketplace:install-progress': MarketplaceInstallProgress;
  'marketplace:upgrade-required': MarketplaceUpgradeNotice & { min_version: string };
  'marketplace:upgrade-available': MarketplaceUpgradeNotice & { recommended_version: string };
}

declare module './index.ts' {
  interface Calls extends MarketplaceCalls {}
  interface Pushes extends MarketplacePushes {}
}

export const marketplaceApi = {
  marketplaceGetConfig: call('marketplace:get-config'),
  marketplaceSetConfig: call('marketplace:set-config'),
  marketplaceCheckCompatibility: call('marketplace:check-compatibility'),
  marketplaceListFamilies: call('marketplace:list-families'),
  marketplacePublisherReleases: call('marketplace:publisher-releases'),
  marketplaceGetFamily: call('marketplace:get-family'),
  marketplaceGetVariantReleases: call('marketplace:get-variant-releases'),
  marketplaceGetRelease: call('marketplace:get-release'),
  marketplaceRemoveFamily: call('marketplace:remove-family'),
  marketplaceInstall: call('marketplace:install'),
  marketplacePrepareBranchReview: call('marketplace:prepare-branch-review'),
  marketplaceUpdateSubscription: call('marketplace:update-subscription'),
  marketplaceGetInstalledLineage: call('marketplace:get-installed-lineage'),
  marketplaceCanPublish: call('marketplace:can-publish'),
  marketplaceAppMtime: call('marketplace:app-mtime'),
  marketplaceReadIcon: call('marketplace:read-icon'),
  marketplaceGenerateChangelog: call('marketplace:generate-changelog'),
  marketplaceHasUnpublishedChanges: call('marketplace:has-unpublished-changes'),
  marketplaceGetPublishRecords: call('marketplace:get-publish-records'),
  marketplaceSavePublishRecord: call('marketplace:save-publish-record'),
  marketplaceDeletePublishRecord: call('marketplace:delete-publish-record'),
  marketplacePreparePackage: call('marketplace:prepare-package'),
  marketplacePublishDecide: call('marketplace:publish:decide'),
  marketplacePublishCreateRelease: call('marketplace:publish:create-release'),
  marketplaceAuthSendCode: call('marketplace:auth:send-code'),
  marketplaceAuthVerify: call('marketplace:auth:verify'),
  marketplaceAuthBindEmailSendCode: call('marketplace:auth:bind-email-send-code'),
  marketplaceAuthBindEmailVerify: call('marketplace:auth:bind-email-verify'),
  marketplaceAuthCaptcha: call('marketplace:auth:captcha'),
  marketplaceAuthSendSms: call('marketplace:auth:send-sms'),
  marketplaceAuthVerifySms: call('marketplace:auth:verify-sms'),
  marketplaceAuthBindingStatus: call('marketplace:auth:binding-status'),
  marketplaceAuthCheckUsername: call('marketplace:auth:check-username'),
  onMarketplaceInstallProgress: on('marketplace:install-progress'),
  onMarketplaceUpgradeRequired: on('marketplace:upgrade-required'),
  onMarketplaceUpgradeAvailable: on('marketplace:upgrade-available'),
};
