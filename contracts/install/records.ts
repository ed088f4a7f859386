// The request, the package record and the outcome of one install.
import type { AppMode } from '../ipc/branch.ts';
import type { Locale } from '../texts/translator.ts';

export interface ArtifactReadyInput {
  /** A `.kivo` package, or a JSON file whose `files` member maps paths to texts. */
  artifactPath: string;
  /** "sha256:<hex>" or "sha512:<hex>" of the whole file. */
  checksum: string;
  /** Shown where the package has no name of its own. */
  name: string;
  /** Overrides the id in the package's manifest. */
  targetAppId?: string | undefined;
  /** For diagnostics only. */
  sessionId?: string | undefined;
  /** The copy that receives the package; the branch copy by default. */
  installMode?: AppMode | undefined;
  /** With a main install: replace the branch copy too, even if it has edits (they are archived). */
  reforkBranchFromMain?: boolean | undefined;
}

/** A tool that the package exports. */
export interface PackageTool {
  tool_name: string;
  description: string;
  input_schema: Record<string, unknown>;
  version: string;
}

export interface StagedPackage {
  app_id: string;
  /** The id in the package's manifest, if the app gets another one. */
  declared_id?: string | undefined;
  app_version: string;
  name: string;
  description: string;
  runtime_version: string;
  /** The exported tools, not the manifest's capability names. */
  capabilities: PackageTool[];
  registry_rev: number;
  /** Names the app's family. */
  lineage?: string | undefined;
  /** The variant that the package says it is, and the one that it was forked from. */
  variants?: readonly (string | undefined)[];
  stagingDir: string;
}

export interface InstalledVersion {
  app_id: string;
  app_version: string;
  lineage?: string | undefined;
}

export type InstallDecision =
  | { kind: 'install_new' }
  | { kind: 'upgrade'; from_version: string; to_version: string }
  | { kind: 'reinstall' }
  | { kind: 'coexist'; new_app_id: string; lineage_suffix: Record<Locale, string> }
  | DowngradeDecision;

export interface DowngradeDecision {
  kind: 'downgrade';
  from_version: string;
  to_version: string;
  needs_user_confirm: true;
}

/** A folder outside the sandbox, as it is shown to the user. */
export interface ExternalRootResolved {
  id: string;
  env?: string | undefined;
  resolvedPath: string | undefined;
  access: 'ro' | 'rw';
  globs?: string[] | undefined;
}

export type InstallErrorCode =
  | 'E_CHECKSUM'
  | 'E_VALIDATION'
  | 'E_CONFLICT_USER_CANCEL'
  | 'E_IO'
  | 'E_ENGINE_UNAVAILABLE'
  | 'E_INTERNAL';

export interface InstallError {
  code: InstallErrorCode;
  message: string;
  details?: Record<string, unknown>;
}

export type InstallResult =
  | {
      ok: true;
      state: 'installed';
      app_id: string;
      registry_rev: number;
      /** The copy that received the package. */
      installMode: AppMode;
      /** The user had changed the app, and those changes are now in its branch copy. */
      keepsOwnWork?: true;
    }
  | { ok: false; state: 'rollback_done'; app_id?: string; error: InstallError };
