export interface MarketplaceUpdateSource {
  type: 'marketplace';
  base_url: string;
  family_id: string;
  variant_id: string;
  /** The release that is installed. */
  release_id: string;
}

/** Where an app's updates come from. */
export type UpdateSource =
  | MarketplaceUpdateSource
  | { type: 'github'; repo: string; app_path: string; branch?: string }
  | { type: 'directory'; path: string };

export interface AppUpdateState {
  installed_version: string;
  update_source: UpdateSource;
  last_checked_at: string | null;
  skipped_version: string | null;
  last_check_error: string | null;
  latest_known_version: string | null;
  latest_known_changelog: string | null;
  latest_known_sha256: string | null;
  latest_known_app_id: string | null;
  latest_known_release_id: string | null;
}
