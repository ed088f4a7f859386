export interface MarketplaceUpdateSource {
  type: 'marketplace';
  base_url: string;
  family_id: string;
  variant_id: string;
  /** The release that is installed. */
  release_id: string;
}

export interface GitHubUpdateSource {
  type: 'github';
  /** "owner/name". */
  repo: string;
  /** The repository's `app.json`. The package and `changelog.md` are in the same folder. */
  app_path: string;
  branch?: string;
}

interface DirectoryUpdateSource {
  type: 'directory';
  path: string;
}

/** Where an app's updates come from. */
export type UpdateSource = MarketplaceUpdateSource | GitHubUpdateSource | DirectoryUpdateSource;

/** One publisher's line of releases. Undefined for an app that follows none. */
export const variantOf = (source: UpdateSource | undefined): string | undefined =>
  source?.type === 'marketplace' ? `${source.base_url} ${source.variant_id}` : undefined;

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
  /** The package's file name. Absent until the first successful check after an install. */
  latest_known_file?: string;
}

/** What a source says about the version that it offers. */
export interface RemoteAppManifest {
  version: string;
  /** The package's file name. */
  quarn_file: string;
  id?: string | undefined;
  artifact_sha256?: string | undefined;
  changelog?: string | undefined;
  raw: Record<string, unknown>;
}

export interface CheckResult {
  app_id: string;
  has_update: boolean;
  installed_version: string;
  remote_version: string;
  user_skipped: boolean;
  remote_manifest: RemoteAppManifest;
  /** A file path for a directory source; empty for a marketplace release without a digest. */
  download_url: string;
  marketplace_release_id?: string | undefined;
}

export type InstallUpdateResult =
  | {
      ok: true;
      app_id: string;
      installed_version: string;
      /** The user had changed the app, and those changes are now in its branch copy. */
      keeps_own_work?: true;
    }
  | {
      ok: false;
      app_id: string;
      error: string;
      /** The user said no to what the new version asks for. */
      declined?: true;
    };
