// Import and export of app packages (`.kivo` files), and the records of what the user approved.
import type { ResolvedCap } from '../capabilities/registry.ts';
import type { KivoManifestV2 } from '../manifest/types.ts';
import type { McpManifestLite, McpPublisherTrustLevel } from '../mcp-export/declaration-lite.ts';
import type { Locale } from '../texts/translator.ts';
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

/** Each field is present only if the manifest holds it as a string. */
export interface ManifestPreview {
  id?: string;
  name?: string;
  version?: string;
}

export interface ImportFailure extends Failure {
  /** An install error code, such as `E_VALIDATION` or `E_CONFLICT_USER_CANCEL`. */
  code?: string;
  details?: Record<string, unknown>;
}

/** What the user reviews before a package is installed. */
export interface PackagePeek {
  ok: true;
  manifest: ManifestPreview & { capabilities: string[] };
  capabilities: ResolvedCap[];
  /** True if a capability must be granted on its own. */
  requiresConsent: boolean;
  description: string;
  contents: { fileCount: number; totalBytes: number };
  /** The MCP providers that the install would declare. */
  mcp: McpManifestLite;
  /** The app that the install replaces, if any. */
  replaces?: { name: string; version: string };
  /** It gets the data that a deleted app has left behind. */
  inheritsData?: true;
  /**
   * Another app that has the package's id. The package is installed beside it, or after `unclear` the
   * user is asked whether it is the same app.
   */
  sharesId?: { name: string; isUnclear: boolean };
}

/** What an export of an app holds. */
export interface ExportContents {
  version: string;
  /** The version of the branch copy, if it has changes that the export lacks. */
  unmergedVersion?: string;
}

export type InstallSource = 'file-import' | 'ai-generated' | 'preset' | 'unknown';

export interface CapabilityGrantAuditEntry {
  capId: string;
  preventBatchGrant: boolean;
  /** The text that the user agreed to. */
  confirmRationale?: string;
  grantPath: 'manifest-only' | 'user-consent' | 'manifest-only-unknown';
}

export interface AuditInstallContext {
  appId: string;
  appName?: string;
  appVersion?: string;
  source: InstallSource;
  capabilities: CapabilityGrantAuditEntry[];
}

/** An install that the main process runs is waiting for the user's consent. */
export interface InstallConsentRequest {
  requestId: string;
  appId: string;
  appName: string;
  appVersion: string;
  source: 'file-import' | 'marketplace';
  /** Present if the user has to agree to a capability that the package adds. */
  capabilities?: ResolvedCap[];
  /** The ids of those that the installed version lacks, for an update. */
  added?: string[];
  /** Present if it adds an MCP provider or tool. */
  mcp?: McpManifestLite;
}

export interface PublicExposeDecision {
  appId: string;
  decision: 'approved' | 'denied';
  externalClientHint?: string;
  providerNames: string[];
  toolCount: number;
  publisherName?: string;
  publisherTrustLevel?: McpPublisherTrustLevel;
}

/** The key that `kivo:read-tree` adds when it left files out. No path can produce it. */
export const READ_TREE_TRUNCATED_KEY = '__meta__:truncated';

/** The single-file package of older versions, with its settings filled in. */
export interface LegacyBundle {
  manifest: Record<string, unknown> & { id: string };
  html: string;
  meta?: unknown;
  dna?: unknown;
  setup?: unknown;
  session?: unknown;
}

export interface PackageTransferCalls {
  /**
   * Packs the main copy, or the branch copy of an app that has none. `givenName` is what the user
   * calls the app, in every language or by locale.
   */
  'kivo:export:v2': (appId: string, givenName?: string | Record<string, string>) => Uint8Array;
  'kivo:export:v2:describe': (appId: string) => ExportContents;
  /** Anything that is not a v2 package counts as `v1`. */
  'kivo:import:sniff': (
    bytes: Uint8Array,
  ) => { kind: 'v1' } | { kind: 'v2'; manifestPreview: ManifestPreview };
  /** Writes nothing. Capabilities are described in the given locale, by default in English. */
  'kivo:import:v2:peek-capabilities': (
    bytes: Uint8Array,
    locale?: Locale,
  ) => PackagePeek | ImportFailure;
  /** `isWaiting`: the version is in the branch copy, and the user goes on with their own. */
  'kivo:import:v2:install': (bytes: Uint8Array) =>
    | {
        ok: true;
        appId: string;
        registryRev?: number;
        manifestPreview: ManifestPreview;
        isWaiting: boolean;
      }
    | ImportFailure;
  'kivo:import:legacy:install': (
    bundle: LegacyBundle,
  ) => ReturnType<PackageTransferCalls['kivo:import:v2:install']>;
  /** Unpacks into a new container, bypassing the install transaction and its hooks. */
  'kivo:import:v2:unpack': (
    bytes: Uint8Array,
    assignedId: string,
  ) => { appId: string; manifest: KivoManifestV2; filesWritten: string[] };
  /** The text of each file below one of the app's source folders, by path. */
  'kivo:read-tree': (appId: string, prefix: string) => Record<string, string>;
  'kivo:install:consent-reply': (requestId: string, isApproved: boolean) => void;
  'kivo:install:consent-pending': () => InstallConsentRequest[];
  'capability:audit:append': (context: AuditInstallContext) => { ok: true };
  'kivoagent:mcp:public-expose-audit': (decision: PublicExposeDecision) => { ok: true } | Failure;
}

export interface PackageTransferPushes {
  'kivo:install:consent-request': InstallConsentRequest;
}

declare module './index.ts' {
  interface Pushes extends PackageTransferPushes {}
  interface Calls extends PackageTransferCalls {}
}

export const packageTransferApi = {
  kivoExportV2: call('kivo:export:v2'),
  kivoExportV2Describe: call('kivo:export:v2:describe'),
  kivoImportSniff: call('kivo:import:sniff'),
  kivoImportV2PeekCapabilities: call('kivo:import:v2:peek-capabilities'),
  kivoImportV2Install: call('kivo:import:v2:install'),
  kivoImportV2Unpack: call('kivo:import:v2:unpack'),
  kivoImportLegacyInstall: call('kivo:import:legacy:install'),
  kivoReadTree: call('kivo:read-tree'),
  installConsentReply: call('kivo:install:consent-reply'),
  installConsentPending: call('kivo:install:consent-pending'),
  onInstallConsentRequest: on('kivo:install:consent-request'),
  capabilityAuditAppend: call('capability:audit:append'),
  mcpPublicExposeAudit: call('kivoagent:mcp:public-expose-audit'),
};
