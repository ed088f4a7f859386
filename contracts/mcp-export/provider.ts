// An app's exported tools become its own MCP provider, regenerated at each install.
import { canonicalJson } from '../canonical-json.ts';
import { isRecord, isText } from '../records.ts';
import { sanitizeMetadataValue, sanitizeToolMetadata } from './tool-metadata.ts';

/** Returns the lower-case hexadecimal SHA-256 of a text's UTF-8 bytes. */
export type Sha256HexHasher = (text: string) => string;

export type ToolKind = 'read' | 'write' | 'exec';

/** One element of a manifest's `exports`. */
export interface AppExport {
  name: string;
  kind: ToolKind;
  /** Instructions for the model; older apps use `description` instead. */
  mcp_instruction?: string;
  description?: string;
  ui_tooltip?: string;
  inputSchema?: unknown;
  outputSchema?: unknown;
  deprecated?: unknown;
  /** Whether a call needs user approval; each tool kind has a default. */
  policy?: string;
}

export interface ToolDecl {
  name: string;
  description: string;
  inputSchema?: unknown;
  outputSchema?: unknown;
  kind?: ToolKind;
  deprecated?: unknown;
}

export interface KivoAppMcpProvider {
  name: string;
  entry?: string;
  expose?: { tools?: ToolDecl[] };
  expose_to?: 'kivoagent_only' | 'public';
  uses_quarn_ipc?: boolean;
  freeze_policy?: { allow_freeze: boolean; idle_timeout_sec: number };
  call_timeout_ms?: number;
  _generated_from_exports_rev?: string;
  _codegen_lock_hash?: string;
}

export interface McpDeclaration {
  version?: string;
  internalProvides?: KivoAppMcpProvider[];
  [member: string]: unknown;
}

/** The manifest fields used here; all others are passed through. */
export interface ExportingManifest {
  exports?: AppExport[];
  mcp?: McpDeclaration;
  capabilities?: string[];
}

export interface McpInstallIssue {
  rule:
    | 'name_app_reserved'
    | 'metadata_rejected'
    | 'lock_hash_format'
    | 'codegen_rev_tampered'
    | 'codegen_lock_mismatch'
    | 'interactive_write_never_forbidden'
    | 'cron_preauth_missing';
  severity: 'fatal' | 'warn';
  /** The field's path in the manifest. */
  path?: string;
  message: string;
}

export const GENERATED_PROVIDER_NAME = '__app__';
export const CODEGEN_REVISION = 'exports-1';

const reservedName = `mcp.internalProvides[].name "${GENERATED_PROVIDER_NAME}" is reserved for installer codegen.`;
const idleTimeoutSec = 60;
const callTimeoutMs: Readonly<Record<ToolKind, number>> = {
  read: 30_000,
  write: 60_000,
  exec: 120_000,
};

export function isFatal(issues: readonly McpInstallIssue[]): boolean {
  return issues.some(({ severity }) => severity === 'fatal');
}

export function fatalIssue(
  rule: McpInstallIssue['rule'],
  message: string,
  path?: string,
): McpInstallIssue {
  return { rule, severity: 'fatal', ...(path === undefined ? {} : { path }), message };
}

export function reservedNameIssue(index?: number): McpInstallIssue {
  return index === undefined
    ? fatalIssue(
        'name_app_reserved',
        `${reservedName} Use a different provider name, or move the export to manifest.exports[].`,
      )
    : fatalIssue('name_app_reserved', reservedName, `mcp.internalProvides[${index}].name`);
}

// `exports` is not validated anywhere else, so these two functions accept arbitrary input.
export function listExports({ exports }: ExportingManifest): Partial<AppExport>[] {
  return Array.isArray(exports) ? exports.map((entry) => (isRecord(entry) ? entry : {})) : [];
}

export function listProviders({ mcp }: ExportingManifest): KivoAppMcpProvider[] {
  const providers: unknown = isRecord(mcp) ? mcp.internalProvides : undefined;
  return Array.isArray(providers)
    ? (providers.filter(isRecord) as unknown as KivoAppMcpProvider[])
    : [];
}

/** Changes whenever anything about the exported tools does. */
export function computeLockHash(manifest: ExportingManifest, hasher: Sha256HexHasher): string {
  return hasher(canonicalJson(manifest.exports));
}

/** The text for the model. */
export function instructionOf({ mcp_instruction, description }: Partial<AppExport>): unknown {
  return isText(mcp_instruction) && mcp_instruction.trim() !== '' ? mcp_instruction : description;
}

interface ExpandedExports<T> {
  manifest: T;
  issues: McpInstallIssue[];
  codegenLockHash?: string;
}

/**
 * Returns a new manifest with the generated provider first, or the original manifest plus issues.
 */
export function expandExportsToProvider<T extends ExportingManifest>(
  manifest: T,
  {
    hasher,
    overwriteExistingInternalSlot = false,
  }: { hasher: Sha256HexHasher; overwriteExistingInternalSlot?: boolean },
): ExpandedExports<T> {
  const exported = listExports(manifest);
  if (exported.length === 0) return { manifest, issues: [] };
  const isHandWritten = (provider: KivoAppMcpProvider) =>
    provider.name === GENERATED_PROVIDER_NAME && !isText(provider._generated_from_exports_rev);
  const providers = listProviders(manifest);
  if (!overwriteExistingInternalSlot && providers.some(isHandWritten)) {
    return { manifest, issues: [reservedNameIssue()] };
  }
  const declared = exported.map(declareTool);
  const issues = declared.flatMap((result) => ('issue' in result ? [result.issue] : []));
  if (issues.length > 0) return { manifest, issues };
  const lockHash = computeLockHash(manifest, hasher);
  if (!/^[0-9a-f]{64}$/.test(lockHash)) {
    const message = `hasher returned non-hex sha256 digest: ${lockHash.slice(0, 32)}…`;
    return { manifest, issues: [fatalIssue('lock_hash_format', message)] };
  }
  const tools = declared.flatMap((result) => ('tool' in result ? [result.tool] : []));
  const others = providers.filter(({ name }) => name !== GENERATED_PROVIDER_NAME);
  const capabilities = manifest.capabilities ?? [];
  return {
    manifest: {
      ...manifest,
      mcp: {
        ...manifest.mcp,
        version: '1.1',
        internalProvides: [generateProvider(tools, lockHash), ...others],
      },
      capabilities: capabilities.includes('mcp') ? capabilities : [...capabilities, 'mcp'],
    },
    issues: [],
    codegenLockHash: lockHash,
  };
}

function declareTool(
  exported: Partial<AppExport>,
): { tool: ToolDecl } | { issue: McpInstallIssue } {
  const { name, ui_tooltip, inputSchema, outputSchema, kind, deprecated } = exported;
  const where = `manifest.exports[${name}]`;
  const reject = (message: string, path?: string) => ({
    issue: fatalIssue('metadata_rejected', message, path),
  });
  const instruction = instructionOf(exported);
  if (!isText(instruction)) {
    return reject(
      `${where} missing mcp_instruction (or legacy description). LLM-facing tool descriptor cannot be empty.`,
      `${where}.mcp_instruction`,
    );
  }
  const clean = sanitizeToolMetadata({ name, description: instruction });
  if (!clean.ok) {
    const field = clean.field === 'name' ? 'name' : 'mcp_instruction';
    return reject(`${where}.${field} rejected (${explain(clean)})`);
  }
  if (typeof ui_tooltip === 'string') {
    const tooltip = sanitizeMetadataValue(ui_tooltip, 'description');
    if (!tooltip.ok) {
      return reject(`${where}.ui_tooltip rejected (${explain(tooltip)})`, `${where}.ui_tooltip`);
    }
  }
  return {
    tool: {
      name: clean.name,
      description: clean.description,
      inputSchema,
      outputSchema,
      kind,
      deprecated,
    },
  };
}

export function explain({ reason, detail }: { reason: string; detail?: string }): string {
  return detail === undefined ? reason : `${reason}: ${detail}`;
}

function generateProvider(tools: ToolDecl[], lockHash: string): KivoAppMcpProvider {
  return {
    name: GENERATED_PROVIDER_NAME,
    entry: '.kivo-runtime/server.mjs',
    expose: { tools },
    expose_to: 'kivoagent_only',
    uses_quarn_ipc: true,
    freeze_policy: { allow_freeze: true, idle_timeout_sec: idleTimeoutSec },
    // The timeout of the slowest tool kind.
    call_timeout_ms: Math.max(
      ...tools.map(({ kind }) => callTimeoutMs[kind ?? 'exec'] ?? 0),
      callTimeoutMs.read,
    ),
    _generated_from_exports_rev: CODEGEN_REVISION,
    _codegen_lock_hash: lockHash,
  };
}
