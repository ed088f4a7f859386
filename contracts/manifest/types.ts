import type { ExportingManifest } from '../mcp-export/provider.ts';
import type { CustomSharedLib } from '../shared-libs/custom-library.ts';

/** `manifest.json` of an app package. Others may add fields, which are passed through. */
export type KivoManifestV2 = ValidatedFields &
  Pick<ExportingManifest, 'exports' | 'mcp'> & { [field in UnvalidatedField]?: unknown };

/** Whoever reads one of these checks it. */
type UnvalidatedField =
  | 'about'
  | 'agent'
  | 'agent_ui'
  | 'attribution'
  | 'author'
  | 'components'
  | 'dependencies'
  | 'homepage'
  | 'localized_description'
  | 'localized_name'
  | 'meta'
  | 'outputContract'
  | 'repository'
  | 'skill'
  | 'summary'
  | 'update_source';

// A type, since an interface could not be passed as a record.
type ValidatedFields = {
  schema_version: 2;
  id: string;
  version: string;
  name: string;
  description?: string;
  default_locale?: string;
  color?: string;
  /** The entry page; one of the paths in `entries`. */
  entry: string;
  icon?: { svg: string; sizes?: Record<string, string> };
  capabilities?: string[];
  network_allow?: string[];
  listen_ports?: (number | [start: number, end: number])[];
  external_roots?: ManifestExternalRoot[];
  webview_config?: ManifestWebviewConfig;
  sharing?: ManifestSharing;
  /** Ids of curated libraries, or custom library definitions. */
  shared_libs?: (string | CustomSharedLib)[];
  entries: ManifestEntry[];
  runtimes?: ManifestRuntime[];
  binaries?: ManifestBinary[];
  env_policy?: 'isolated' | 'inherit';
  env_whitelist?: string[];
  process_lifecycle?: ManifestProcessLifecycle;
};

/** One packed file. */
export interface ManifestEntry {
  path: string;
  sha256: string;
  size: number;
}

/** A folder outside the app, taken from the environment variable or else the default. */
export interface ManifestExternalRoot {
  id: string;
  env?: string;
  default?: string;
  access: 'ro' | 'rw';
  globs?: string[];
}

/** For an app whose surface is an embedded browser. */
interface ManifestWebviewConfig {
  partition_id: string;
  chrome_features?: string[];
  default_url?: string;
  agent_allowlist?: string[];
  system_reserved?: boolean;
}

interface ManifestSharing {
  share_mode: ShareMode;
  concurrency_limit?: number;
  auth?: string;
  allow_user_share?: boolean;
  disclaimer?: string;
  capabilities?: AppSharingCapabilities;
}

/** What visitors may do; the last three are legacy names. */
export const SHARE_MODES = [
  'static-readonly',
  'read-storage',
  'per-visitor-storage',
  'collab-shared',
  'readonly',
  'collab',
  'private-only',
] as const;
export type ShareMode = (typeof SHARE_MODES)[number];

/** Narrows what the share mode allows. */
export interface AppSharingCapabilities {
  rpc_methods?: string[];
  storage_key_prefixes?: string[];
  http_serve_globs?: string[];
}

export const RUNTIME_KINDS = ['node', 'python'] as const;
type RuntimeKind = (typeof RUNTIME_KINDS)[number];

export interface ManifestRuntime {
  kind: RuntimeKind;
  /** A range, such as ">=20.0.0 <23". */
  version: string;
}

export const BINARY_SOURCES = [
  'system',
  'sidecar',
  'runtime_download',
  'managed_runtime',
  'managed_tool',
] as const;

/** A program that the app may start. */
export type ManifestBinary = { name: string } & (
  | { source: 'system' }
  | { source: 'sidecar'; path: string }
  | { source: 'runtime_download'; download_url: string; sha256: string }
  | { source: 'managed_runtime'; runtime: RuntimeKind }
  | { source: 'managed_tool'; tool: string; version?: string }
);

export interface ManifestProcessLifecycle {
  ready_condition?: { stdout_regex?: string; port_check?: number; timeout_ms?: number };
  [member: string]: unknown;
}
